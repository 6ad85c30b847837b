import { expect, onTestFinished, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { holdMucStanza, retryPendingMucDecrypt } from '@/crypto/manager/heldGroupStanzas'
import { omemo } from '@/crypto/manager/managerState'
import { xml } from '@/xmpp/client/createXmppClient'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'

const anna = 'anna@kavinta.test'
const room = 'club@groups.kavinta.test'

test('a group text that waited for its sender stands before those that came after it', async () => {
  vi.useFakeTimers({ now: 10_000, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  Object.assign(omemo, { account: anna, deviceId: 1, ready: true })
  const { setOnline, setContacts, setMucOccupant } = useSession.getState()
  setOnline(`${anna}/1`)
  setLocalJid(`${anna}/1`)
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  const text = (id: string) =>
    xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id }, xml('body', {}, id))

  holdMucStanza(text('first'), { historyReplay: false, live: true })
  vi.setSystemTime(15_000)
  setMucOccupant(room, 'boris', true, 'boris@kavinta.test/phone')
  await handleChatMessage(text('second'))
  vi.setSystemTime(20_000)
  await retryPendingMucDecrypt()
  expect(messagesWith(room).map(({ id }) => id)).toEqual(['first', 'second'])
})
