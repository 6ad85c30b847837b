import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FetchResult } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'
import { rememberDeleted } from '@/core/session/deletedHere'
import { hideChat } from '@/core/session/hiddenChats'
import { useSession } from '@/core/session/sessionStore'
import { uploadViaHttpSlot } from '@/crypto/ports'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp, setXmpp } from '@/xmpp/client/sessionRuntime'
import { handleTransferStanza } from './noticeDoor'
import { closeHistoryReceive, startHistoryReceive } from './receiveHistory'
import { inspectTransferCode, sendHistoryTransfer } from './sendHistory'

const ANNA = 'anna@kavinta.test'
const BORIS = 'boris@kavinta.test'
const CHAT = `${ANNA}|${BORIS}`
const written: ChatMessage = {
  id: 'a',
  from: ANNA,
  to: BORIS,
  body: 'Привет',
  ts: 5,
  mine: true,
  encrypted: true,
  receipt: 'sent',
}
const unsent: ChatMessage = { ...written, id: 'b', body: 'Ты тут?', ts: 6, receipt: 'sending' }

const before = useSession.getState()
const clientBefore = getXmpp()
let sent: Element[] = []
let uploaded = new Uint8Array()
let unplug = () => {}

beforeEach(() => {
  sent = []
  const noEvents = { on: () => {}, removeListener: () => {} }
  setXmpp({
    ...noEvents,
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
  } as unknown as XmppClient)
  unplug = uploadViaHttpSlot.connect(async (file) => {
    uploaded = new Uint8Array(await file.arrayBuffer())
    return { getUrl: 'https://share.kavinta.test/archive' }
  })
  vi.stubGlobal('fetch', () => Promise.resolve(new Response(uploaded)))
  useSession.setState({
    jid: `${ANNA}/here`,
    contacts: [{ jid: BORIS, name: 'Боря', mamComplete: true }],
    messages: { [CHAT]: [written, unsent] },
  })
})
afterEach(() => {
  unplug()
  setXmpp(clientBefore)
  vi.unstubAllGlobals()
  vi.useRealTimers()
  useSession.setState(before, true)
})

/** The new device: empty, with its code shown. */
async function waitsForHistory() {
  const heard = { onStatus: vi.fn<(text: string) => void>(), onDone: vi.fn(), onError: vi.fn() }
  return { ...heard, ...(await startHistoryReceive(heard)) }
}

/** The old device's answer to a code, as the server delivers it. */
async function noticeFor(code: string, from = `${ANNA}/old`): Promise<Element> {
  const failed = vi.fn()
  const callbacks = { onStatus: () => {}, onDone: () => {}, onError: failed }
  await sendHistoryTransfer(await inspectTransferCode(code), { markVerified: true }, callbacks)
  expect(failed).not.toHaveBeenCalled()
  const notice = sent.at(-1)
  return xml('message', { ...notice!.attrs, from }, ...notice!.getChildElements())
}

it.each(['direct', 'carbon'])(
  'a history arrives whole by a %s notice, and the server reads none of it',
  async (way) => {
    const session = await waitsForHistory()
    const notice = await noticeFor(session.payload)
    expect(new TextDecoder().decode(uploaded)).not.toContain('Привет')
    const locked = { ...written, body: '🔒', omemoError: true, receipt: undefined } // as the archive gave it
    useSession.setState({ contacts: [], messages: { [CHAT]: [locked] } })
    const carbon = xml(
      'message',
      { from: ANNA, to: `${ANNA}/here` },
      xml('sent', { xmlns: 'urn:xmpp:carbons:2' }, xml('forwarded', { xmlns: 'urn:xmpp:forward:0' }, notice)),
    )
    for (const _copy of ['to the account', 'to the device'])
      expect(handleTransferStanza(way === 'carbon' ? carbon : notice)).toBe(true)
    await vi.waitFor(() => expect(session.onDone).toHaveBeenCalledWith({ chats: 1, messages: 2 }))
    expect(session.onStatus).toHaveBeenCalledTimes(3)
    expect(useSession.getState()).toMatchObject({
      contacts: [{ jid: BORIS, name: 'Боря' }],
      messages: { [CHAT]: [{ body: 'Привет' }, { body: 'Ты тут?', receipt: 'sent' }] },
    })
    expect(session.onError).not.toHaveBeenCalled()
  },
)

it('what was deleted on the new device stays away, and so does a chat that was removed there', async () => {
  const session = await waitsForHistory()
  const [gleb, vera] = ['gleb@kavinta.test', 'vera@kavinta.test']
  const to = (peer: string, message: ChatMessage) => ({ ...message, to: peer })
  useSession.setState({
    messages: { [`${ANNA}|${gleb}`]: [to(gleb, written), to(gleb, unsent)], [`${ANNA}|${vera}`]: [to(vera, written)] },
  })
  const notice = await noticeFor(session.payload)
  rememberDeleted(ANNA, gleb, [to(gleb, written)])
  hideChat(ANNA, vera, { at: 10 })
  useSession.setState({ contacts: [], messages: {} })
  handleTransferStanza(notice)
  await vi.waitFor(() => expect(session.onDone).toHaveBeenCalledWith({ chats: 1, messages: 1 }))
  expect(Object.values(useSession.getState().messages).flat()).toMatchObject([{ to: gleb, id: unsent.id }])
})

it('what was taken back there leaves no locked message here', async () => {
  const session = await waitsForHistory()
  const removal = { ...written, id: 'removal', ts: 7 }
  rememberDeleted(ANNA, BORIS, [{ ...written, id: 'gone' }, removal])
  const notice = await noticeFor(session.payload)
  const locked = [{ ...written, id: 'gone' }, removal, { ...written, id: 'other' }]
  useSession.setState({ messages: { [CHAT]: locked.map((message) => ({ ...message, body: '🔒', omemoError: true })) } })
  handleTransferStanza(notice)
  await vi.waitFor(() => expect(session.onDone).toHaveBeenCalled())
  expect(
    useSession
      .getState()
      .messages[CHAT]!.map(({ id }) => id)
      .toSorted(),
  ).toEqual(['a', 'b', 'other'])
})

it('what others wrote in a group, and was deleted there, leaves no locked message here either', async () => {
  const session = await waitsForHistory()
  const room = 'dacha@groups.kavinta.test'
  const chat = [ANNA, room].toSorted().join('|')
  const said = (id: string, more: Partial<ChatMessage>): ChatMessage => ({
    ...written,
    id,
    from: room,
    to: room,
    mine: false,
    mucNick: 'Боря',
    stanzaIds: [{ by: room, id: `entry ${id}` }],
    ...more,
  })
  const opened = { encrypted: true, authenticatedSender: BORIS }
  const locked = { body: '🔒', omemoError: true, expectedSender: BORIS }
  useSession.setState({ messages: { [chat]: [said('kept', opened)] } })
  rememberDeleted(ANNA, room, [said('gone', opened)])
  const notice = await noticeFor(session.payload)
  useSession.setState({ messages: { [chat]: [said('gone', locked), said('other', locked)] } })
  handleTransferStanza(notice)
  await vi.waitFor(() => expect(session.onDone).toHaveBeenCalled())
  expect(useSession.getState().messages[chat]!.map(({ id }) => id)).toEqual(['kept', 'other'])
})

it('a notice of somebody who saw the code is ignored, in a carbon too', async () => {
  const session = await waitsForHistory()
  const forged = await noticeFor(session.payload, 'eva@kavinta.test/raw')
  const carbon = xml(
    'message',
    { from: ANNA, to: `${ANNA}/here` },
    xml('received', { xmlns: 'urn:xmpp:carbons:2' }, xml('forwarded', { xmlns: 'urn:xmpp:forward:0' }, forged)),
  )
  for (const stanza of [forged, carbon]) expect(handleTransferStanza(stanza)).toBe(true)
  expect(session.onStatus).not.toHaveBeenCalled()
  expect(handleTransferStanza(await noticeFor(session.payload))).toBe(true) // it still waits for the real one
  await vi.waitFor(() => expect(session.onDone).toHaveBeenCalled())
})

it('refuses an archive that is not the one announced', async () => {
  const session = await waitsForHistory()
  const notice = await noticeFor(session.payload)
  uploaded[20]! ^= 1
  handleTransferStanza(notice)
  await vi.waitFor(() =>
    expect(session.onError).toHaveBeenCalledWith('Хеш архива не сошёлся – файл повреждён или подменён'),
  )
})

it('a download that breaks goes on by itself, by whichever way brings it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const session = await waitsForHistory()
  const notice = await noticeFor(session.payload)
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  const netFetch = vi
    .fn<() => Promise<FetchResult>>()
    .mockResolvedValueOnce({ ok: false, error: 'обрыв сети' })
    .mockResolvedValue({ ok: true, status: 200, bytes: uploaded })
  vi.stubGlobal('window', { tremzorchat: { netFetch } })
  handleTransferStanza(notice)
  await vi.waitFor(() => expect(netFetch).toHaveBeenCalled())
  await vi.advanceTimersByTimeAsync(3000)
  await vi.waitFor(() => expect(session.onDone).toHaveBeenCalledWith({ chats: 1, messages: 2 }))
  expect(session.onError).not.toHaveBeenCalled()
})

it('a line that stays broken is told in plain words', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const session = await waitsForHistory()
  const notice = await noticeFor(session.payload)
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  const netFetch = () => Promise.resolve({ ok: false, error: 'Браузер не пустил запрос: Failed to fetch. Это CORS.' })
  vi.stubGlobal('window', { tremzorchat: { netFetch } })
  useSession.setState({ conn: 'online' })
  handleTransferStanza(notice)
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(3000)
    expect(session.onError).toHaveBeenCalledWith('Связь оборвалась. Попробуйте ещё раз.')
  })
})

it('ends with its time or its dialog, and takes nothing afterwards', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const [late, closed] = [await waitsForHistory(), await waitsForHistory()]
  closeHistoryReceive(closed.id)
  vi.advanceTimersByTime(600_000)
  expect(late.onError.mock.calls).toEqual([['Время ожидания вышло. Покажите код заново и повторите перенос.']])
  for (const session of [late, closed])
    expect(
      handleTransferStanza(
        xml('message', { from: ANNA }, xml('transfer', { xmlns: 'urn:tremzor:history-transfer:0', id: session.id })),
      ),
    ).toBe(true)
  expect(late.onStatus).not.toHaveBeenCalled()
  expect(closed.onError).not.toHaveBeenCalled()
})
