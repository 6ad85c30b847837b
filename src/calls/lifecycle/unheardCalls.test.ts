import { beforeEach, expect, test, vi } from 'vitest'
import { dealtWithElsewhere } from '@/calls/lifecycle/dealtCalls'
import { noteUnheard } from '@/calls/lifecycle/unheardCalls'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { omemo } from '@/crypto/manager/managerState'
import { seedDeviceBaseline } from '@/crypto/trust/deviceTrust'
import { P2P_OFFER_MS } from '@/media/transfer/transferLimits'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'

const BORIS = 'boris@kavinta.test'
const [HERE, KNOWN, NEW] = [1, 2, 3]

beforeEach(() => {
  vi.useFakeTimers()
  setLocalJid('anna@kavinta.test/here')
  useSession.setState({ messages: {} })
  useSession.getState().setOnline('anna@kavinta.test/here')
  useSession.getState().setContacts([{ jid: BORIS, name: 'Boris', subscription: 'both' }])
  omemo.deviceId = HERE
  seedDeviceBaseline(BORIS, [KNOWN])
  return () => vi.useRealTimers()
})

const sealedBy = (sid: number, rid: number, id?: string) =>
  xml(
    'message',
    { from: `${BORIS}/a`, to: 'anna@kavinta.test', id },
    xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid: String(sid) }, xml('key', { rid: String(rid) }))),
  )
const lines = () => messagesWith(BORIS).map(({ body, omemoTrustHelp }) => [body, omemoTrustHelp])

test('a file that a new phone offers leaves one line, however often it is offered and taken back', () => {
  noteUnheard(sealedBy(KNOWN, HERE), 'file') // a broken session is renewed instead
  expect(lines()).toEqual([])
  noteUnheard(sealedBy(NEW, HERE), 'file')
  vi.advanceTimersByTime(P2P_OFFER_MS)
  noteUnheard(sealedBy(NEW, HERE), 'file')
  expect(lines()).toEqual([[expect.stringContaining('Вам отправляли файл напрямую с нового устройства'), true]])
  vi.advanceTimersByTime(2 * P2P_OFFER_MS)
  noteUnheard(sealedBy(KNOWN, NEW), 'file')
  expect(lines()[1]).toEqual([expect.stringContaining('Это устройство увидит такие файлы'), undefined])
})

test('a call that one’s phone has taken wasn’t missed on a computer that its caller doesn’t know yet', () => {
  const invite = (id: string) => noteUnheard(sealedBy(KNOWN, NEW, id), 'call')
  invite('call-taken')
  expect(lines()).toEqual([[expect.stringContaining('Это устройство зазвонит'), undefined]])
  dealtWithElsewhere('call-taken')
  expect(lines()).toEqual([])
  dealtWithElsewhere('call-heard-of-later')
  invite('call-heard-of-later')
  expect(lines()).toEqual([])
})
