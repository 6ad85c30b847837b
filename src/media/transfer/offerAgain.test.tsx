import { expect, test, vi } from 'vitest'
import { announce } from '@/core/appBus'
import { useSession } from '@/core/session/sessionStore'
import { dropFileOf, filesTo, holdFile } from '@/media/outbox/fileOutbox'
import { offerWaitingFile } from '@/media/transfer/offerWaiting'
import { sendP2pFileControl } from '@/media/transfer/sendSignal'
import { abortAllTransfers, cancelTransfer, handleP2pFileSignal, offerFile } from '@/media/transfer/transferSession'
import { useTransferStore } from '@/media/transfer/transferStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import type { LeavingFile } from '@/xmpp/sending/sendFile'

vi.mock('@/media/transfer/sendSignal', () => ({ sendP2pFileControl: vi.fn(() => Promise.resolve()) }))

const BORIS = 'boris@space.test'

test('a file is offered again to devices that come online or are confirmed, until one takes it', async () => {
  vi.useFakeTimers()
  /** The answer lets that device of somebody appear on it. */
  const joinLine = () => {
    let listen: ((stanza: Element) => void) | undefined
    const on = (_event: string, listener: typeof listen) => (listen = listener)
    const removeListener = () => (listen = undefined)
    setXmpp({ on, removeListener } as unknown as XmppClient)
    return (from: string) => listen?.(xml('presence', { from }))
  }
  setLocalJid('anna@space.test/here')
  const appears = joinLine()
  useSession.getState().setOnline('anna@space.test/here')
  const id = await offerFile(BORIS, new Blob(['1']) as LeavingFile, 'a')
  const offers = async () => {
    await vi.advanceTimersByTimeAsync(2000)
    return vi.mocked(sendP2pFileControl).mock.calls.filter(([, { action }]) => action === 'offer').length
  }

  appears('eve@space.test/a')
  expect(await offers()).toBe(1)
  appears(`${BORIS}/a`)
  expect(await offers()).toBe(2)
  announce('tremzor-omemo-device-verified', { account: 'anna@space.test', peer: BORIS })
  expect(await offers()).toBe(3)
  const appearsLater = joinLine()
  useSession.setState({ conn: 'online', activeJid: BORIS })
  appearsLater(`${BORIS}/a`)
  expect(await offers()).toBe(4)

  handleP2pFileSignal(`${BORIS}/a`, { action: 'decline', id, reason: '' })
  appearsLater(`${BORIS}/b`)
  expect(await offers()).toBe(4)
  abortAllTransfers()
  vi.useRealTimers()
})

test('what is taken out while it is being read is offered to nobody', async () => {
  useSession.getState().setOnline('anna@space.test/here')
  const film = { name: 'a.mp4', mime: 'video/mp4', file: new Blob(['\0\0\0\x10ftypisom....']) }
  holdFile({ ...film, owner: 'anna@space.test', to: BORIS, messageId: 'film' })
  vi.mocked(sendP2pFileControl).mockClear()
  const offered = offerWaitingFile(filesTo(BORIS)[0]!)
  dropFileOf('film')
  expect(await offered).toBe(false)
  expect(sendP2pFileControl).not.toHaveBeenCalled()
})

test.each([
  {
    who: 'the other one',
    left: ['film'],
    end: (id: string) => handleP2pFileSignal(`${BORIS}/a`, { action: 'decline', id, reason: '' }),
  },
  { who: 'the user himself', left: [], end: cancelTransfer },
])('a file whose transfer $who ended waits for the next message: $left', async ({ left, end }) => {
  useSession.getState().setOnline('anna@space.test/here')
  const film = { name: 'a.mp4', mime: 'video/mp4', file: new Blob(['\0\0\0\x10ftypisom....']) }
  holdFile({ ...film, owner: 'anna@space.test', to: BORIS, messageId: 'film' })
  await offerWaitingFile(filesTo(BORIS)[0]!)
  end([...useTransferStore.getState().transfers.keys()][0]!)
  expect(
    filesTo(BORIS)
      .filter(({ lent }) => !lent)
      .map(({ messageId }) => messageId),
  ).toEqual(left)
  dropFileOf('film')
  abortAllTransfers()
})
