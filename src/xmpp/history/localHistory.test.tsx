import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import type { ChatMessage } from '@/core/session/chatMessage'

const me = 'ivan@a.test'
const olga = 'olga@a.test'
const chat = `${me}|${olga}`
const message = (id: string, ts: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: olga,
  to: me,
  body: id,
  ts,
  mine: false,
  ...fields,
})

/** The shell's store: what it holds, and the calls that it got. */
function fakeShell(chats: Record<string, ChatMessage[]>) {
  const state = { failing: false, calls: [] as string[], chats: structuredClone(chats) }
  window.tremzorchat = {
    platform: 'win32',
    historyGetAll: () =>
      Promise.resolve(state.failing ? { ok: false, error: 'disk' } : { ok: true, chats: structuredClone(state.chats) }),
    historyPut(account, chatKey, messages) {
      state.calls.push(`put ${account} ${messages.map(({ id }) => id).join(' ')}`)
      state.chats[chatKey] = structuredClone(messages)
      return Promise.resolve({ ok: true })
    },
    historyDelete(account, chatKey) {
      state.calls.push(`delete ${account} ${chatKey}`)
      delete state.chats[chatKey]
      return Promise.resolve({ ok: true })
    },
  }
  return state
}

/** The history and the session store as they are after a start of the program, with the account signed in. */
async function started(prepare = () => Promise.resolve()) {
  vi.resetModules()
  await prepare()
  const { useSession } = await import('@/core/session/sessionStore')
  const history = await import('@/xmpp/history/localHistory')
  history.initLocalHistory()
  const session = useSession.getState
  session().setConnecting(me)
  return { history, session, ids: () => session().messages[chat]?.map(({ id }) => id) }
}
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
})
afterEach(() => {
  delete window.tremzorchat
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('what came before the history was loaded joins it, and only changed chats are written', async () => {
  const shell = fakeShell({
    [chat]: [message('a', 1)],
    [`${me}|petr@a.test`]: [message('p', 1, { from: 'petr@a.test' })],
  })
  const { session, ids, history } = await started()
  session().addMessage(message('b', 2))
  expect(history.isLocalHistoryReady()).toBe(false)
  await settle()
  expect([history.isLocalHistoryReady(), ids()]).toEqual([true, ['a', 'b']])
  session().addMessage(message('c', 3))
  await settle(1199)
  session().addMessage(message('signal', 4, { cryptoProtocol: 'signal-chat' }))
  await settle(1199)
  expect(shell.calls).toEqual([])
  await settle(1)
  expect(shell.calls).toEqual([`put ${me} a b c`])
})

test('nothing is written over a history that could not be read, until it can', async () => {
  const shell = fakeShell({ [chat]: [message('a', 1)] })
  shell.failing = true
  const { session, ids, history } = await started()
  const inTime = history.waitForLocalHistory(5000)
  session().addMessage(message('b', 2))
  await settle(5000)
  expect(await inTime).toBe(false)
  await expect(history.exportAllHistory()).rejects.toThrow('disk')
  expect(shell.calls).toEqual([])
  shell.failing = false
  await settle(1000)
  expect(ids()).toEqual(['a', 'b'])
  await settle(1200)
  expect(shell.calls).toEqual([`put ${me} a b`])
})

test('a heart of which the archive told before the history was loaded finds its text there, and stays', async () => {
  const shell = fakeShell({ [chat]: [message('a', 1)] })
  const { session } = await started()
  const { takeReactions } = await import('@/xmpp/actions/takeReactions')
  takeReactions([{ chat: olga, targetId: 'a', who: olga, emojis: ['❤️'], at: 5 }])
  await settle()
  expect(session().messages[chat]).toMatchObject([{ id: 'a', reactions: { '❤️': [olga] } }])
  await settle(1200)
  expect(shell.chats[chat]).toEqual(session().messages[chat])
})

test('a removed chat is deleted from the shell, also when it goes while the history loads', async () => {
  const shell = fakeShell({ [chat]: [message('a', 1)] })
  const { session, ids } = await started()
  session().addMessage(message('b', 2))
  session().clearChat(olga)
  await settle()
  expect([ids(), shell.calls]).toEqual([undefined, [`delete ${me} ${chat}`]])
  session().addMessage(message('c', 3))
  session().removeChatLocal(olga)
  await settle(1200)
  expect(shell.calls.slice(1)).toEqual([`delete ${me} ${chat}`])
})

test('a chat of years isn’t stored anew with every text, but soon, however lively it is', async () => {
  const years = Array.from({ length: 36_000 }, (_, n) => message(`m${n}`, n + 1))
  const shell = fakeShell({ [chat]: years })
  const { session, ids } = await started()
  await settle()
  for (let n = 0; n < 12; n++) {
    session().addMessage(message(`new${n}`, 40_000 + n))
    await settle(1000)
  }
  expect(shell.calls.filter((call) => call.startsWith('put'))).toHaveLength(1)
  await settle(9000)
  expect(shell.chats[chat]).toHaveLength(ids()!.length)
})

test('what was deleted right before the program was killed stays away, also what somebody wrote in a group', async () => {
  const room = 'room@groups.a.test'
  const inRoom = { from: room, to: room, mucNick: 'Ольга', encrypted: true }
  const said = (id: string, ts: number) => message(id, ts, { ...inRoom, stanzaIds: [{ by: room, id: `s-${id}` }] })
  const own = { from: me, to: olga, mine: true, receipt: 'sending' } as const
  const answer = { replyToId: 'b', replyToFrom: me, replyToBody: 'Слова' }
  fakeShell({
    [chat]: [message('a', 1, answer), message('b', 2, own), message('c', 3, own)],
    [`${me}|${room}`]: [said('a', 1), said('b', 2)],
  })
  const { session } = await started()
  await settle()
  for (const peer of [olga, olga, room])
    session().deleteMessageLocal(peer, session().messages[`${me}|${peer}`]!.at(-1)!)
  const next = await started()
  await settle()
  expect(next.session().messages[chat]).toMatchObject([{ id: 'a', replyToBody: 'Сообщение удалено' }])
  expect(next.session().messages[`${me}|${room}`]).toMatchObject([{ id: 'a' }])
})

test('a simple bot’s text that was deleted right before the program was killed stays away, and no other with its id', async () => {
  const text = (id: string, entry: string) =>
    message(id, 1, { encrypted: false, stanzaIds: [{ by: me, id: entry }], body: entry })
  const shell = fakeShell({ [chat]: [text('1', 's1'), text('2', 's2')] })
  const { session } = await started()
  await settle()
  session().deleteMessageLocal(olga, session().messages[chat]![0]!)
  const bodies = async () => {
    const next = await started()
    await settle()
    return next.session().messages[chat]?.map(({ body }) => body)
  }
  expect(await bodies()).toEqual(['s2'])
  shell.chats[chat] = [text('1', 's3')]
  expect(await bodies()).toEqual(['s3'])
  // Earlier versions kept the bot's own id.
  localStorage.setItem(`tremzor.deletedHere.v1:${olga}:${me}`, JSON.stringify({ keys: [`${olga} 1`], lately: 1 }))
  expect(await bodies()).toEqual(['s3'])
})

test('what a backup brought back stays, also when an earlier version restored it', async () => {
  const own = { from: me, to: olga, mine: true }
  fakeShell({ [chat]: [message('a', 1), message('b', 2, own)] })
  localStorage.setItem(`tremzor.deletedHere.v1:${olga}:${me}`, JSON.stringify({ upTo: 1, keys: ['me b'] }))
  const { ids } = await started()
  await settle()
  expect(ids()).toEqual(['a', 'b'])
})

test.each(['clearChat', 'removeChatLocal', 'deleteMessageLocal'] as const)(
  'what a backup brings back after %s stays',
  async (remove) => {
    const own = { from: me, to: olga, mine: true }
    const backup = { [chat]: [message('a', 1), message('b', 2, own), message('c', 3, { encrypted: true })] }
    const shell = fakeShell(backup)
    const { session, history } = await started()
    await settle()
    session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'both' }])
    session().markRead(olga)
    session()[remove](olga, session().messages[chat]![1]!)
    await settle(2000)
    expect(shell.chats[chat]?.length ?? 0).toBeLessThan(3)
    history.importHistory(structuredClone(backup))
    expect(session().contacts).toMatchObject([{ jid: olga, name: 'Ольга', unread: 0 }])
    await settle(2000)
    const { ids } = await started()
    await settle()
    expect(ids()).toEqual(['a', 'b', 'c'])
  },
)

test('a text that waited when a backup was made has left since, or can be sent again', async () => {
  fakeShell({})
  const own = { from: me, to: olga, mine: true, mediaKind: 'text', receipt: 'sending' } as const
  const { session, history } = await started(async () => {
    const { noteSent } = await import('@/xmpp/history/sentTexts')
    noteSent(me, { id: 'left', ts: 5 })
  })
  await settle()
  history.importHistory({ [chat]: [message('lost', 1, own), message('left', 2, own)] })
  expect(session().messages[chat]).toMatchObject([{ receipt: 'failed' }, { receipt: 'sent', ts: 5 }])
})

test('a backup brings back neither what its author took back since, nor the words before an edit', async () => {
  const proven = { encrypted: true, authenticatedSender: olga }
  const own = { from: me, to: olga, mine: true, encrypted: true }
  const backup = { [chat]: [message('a', 1, proven), message('b', 2, proven), message('c', 3, own)] }
  fakeShell(backup)
  const { session, history } = await started()
  await settle()
  const { applyAction } = await import('@/xmpp/actions/applyAction')
  const { applyOwnChange } = await import('@/xmpp/actions/transmitChange')
  const parsed = { kind: 'action', wantsReceipt: false, wantsMarkable: false, fullFrom: olga } as const
  applyAction(olga, { ...parsed, msg: message('r', 4, proven), retraction: { targetId: 'a' } })
  applyOwnChange({
    id: 'r2',
    to: olga,
    body: '',
    ts: 5,
    state: { is: 'due', at: 0 },
    attempts: 0,
    change: { kind: 'retract', targetId: 'c' },
  })
  session().clearChat(olga)
  applyAction(olga, { ...parsed, msg: message('b2', 6, proven), correction: { replaceId: 'b' } })
  history.importHistory(backup)
  expect(session().messages[chat]).toMatchObject([{ body: 'b2' }])
  await settle(2000)

  const next = await started()
  await settle()
  next.history.importHistory(backup)
  expect(next.ids()).toEqual(['b'])
})

test('a group that was left comes back from a backup as a group, and says that one isn’t in it', async () => {
  const room = 'sea@groups.a.test'
  const { history, session } = await started()
  await settle()
  history.importHistory({ [`${me}|${room}`]: [message('r', 1, { from: room, to: room, mucNick: 'Пётр' })] })
  expect(session().contacts).toMatchObject([{ jid: room, name: 'sea', kind: 'group', mucAbsence: 'gone', lastTs: 1 }])
})

test('signing out deletes nothing, and another account gets nothing of the former one', async () => {
  const shell = fakeShell({})
  const { session, history } = await started()
  await settle()
  session().addMessage(message('a', 1))
  await history.flushLocalHistoryNow()
  session().reset()
  session().setConnecting('petr@a.test')
  await settle(1200)
  expect(shell.calls).toEqual([`put ${me} a`])
})

test('a message that no longer opens shows its stored copy, with the ids of both', async () => {
  const [live, old] = [
    { by: me, id: 'live' },
    { by: me, id: 'old' },
  ]
  const readable = { encrypted: true, authenticatedSender: olga }
  fakeShell({ [chat]: [message('a', 1, { ...readable, body: 'Привет', stanzaIds: [old] })] })
  const { session, history } = await started()
  session().addMessage(message('a', 1, { body: '🔒', omemoError: true, stanzaIds: [live] }))
  await settle()
  expect(session().messages[chat]).toMatchObject([{ body: 'Привет', stanzaIds: [live, old] }])

  // The same text from anywhere else proves nothing: without a proven sender it stays closed.
  session().addMessage(message('b', 2, { body: '🔒', omemoError: true }))
  history.importHistory({ [chat]: [message('b', 2, { encrypted: true, body: 'Чужое' })] })
  expect(session().messages[chat]?.at(-1)?.body).toBe('🔒')
})

test('what was under way when the program was killed can be sent again, unless the queue has it', async () => {
  const own = { from: me, to: olga, mine: true, mediaKind: 'text', receipt: 'sending' } as const
  const note = message('note', 3, { ...own, mediaKind: 'videonote' })
  fakeShell({ [chat]: [message('lost', 1, own), message('queued', 2, own), note] })
  localStorage.setItem(`tremzor.textOutbox.${me}`, JSON.stringify([{ id: 'queued', to: olga, body: 'queued', ts: 2 }]))
  const { session } = await started(async () => void (await import('@/xmpp/outbox/appTextOutbox')).getTextOutbox())
  await settle()
  expect(session().messages[chat]).toMatchObject([
    { receipt: 'failed' },
    { receipt: 'failed', sendError: 'Запись уже не в памяти. Снимите каку ещё раз.' },
    { receipt: 'sending' },
  ])
})

test('texts that waited and left just before the program was killed are sent, and no more read than they were', async () => {
  const own = { from: me, to: olga, mine: true, mediaKind: 'text', receipt: 'sending' } as const
  fakeShell({ [chat]: [message('first', 1, own), message('second', 2, own), message('hers', 20_000)] })
  const { session } = await started(async () => {
    const { noteSent } = await import('@/xmpp/history/sentTexts')
    noteSent(me, { id: 'first', ts: 30_100 })
    noteSent(me, { id: 'second', ts: 31_100 })
  })
  await settle()
  session().addMessage(message('first', 30_000, { ...own, receipt: 'delivered', fromArchive: true }))
  session().updateReceipt('first', 'displayed', olga)
  expect(session().messages[chat]).toMatchObject([
    { id: 'hers' },
    { id: 'first', receipt: 'displayed' },
    { id: 'second', receipt: 'sent' },
  ])
})

test('after a start the chat list shows the last line of each loaded chat', async () => {
  fakeShell({ [chat]: [message('a', 1), message('b', 2)] })
  const { session } = await started()
  session().setContacts([{ jid: olga, name: 'Ольга' }])
  await settle()
  session().setContacts([{ jid: olga, name: 'Ольга' }])
  expect(session().contacts).toMatchObject([{ lastPreview: 'b', lastTs: 2 }])
})

test('strangers who wrote before the start are in the chat list again; rooms come from their bookmarks', async () => {
  const room = 'sea@groups.a.test'
  const prefs = { state: { byJid: { [olga]: { unread: 2 } } }, version: 0 }
  localStorage.setItem('tremzorchat-chat-prefs', JSON.stringify(prefs))
  fakeShell({
    [chat]: [message('0', 1), message('a', 2)],
    [`${me}|${room}`]: [message('r', 1, { from: room, mucNick: 'Пётр', encrypted: true })],
  })
  const { history, session } = await started()
  await settle()
  history.listStoredChats()
  expect(session().contacts).toMatchObject([{ jid: olga, lastPreview: 'a', unread: 2 }])
})

test('without a line the stored groups are listed, with their unread counts', async () => {
  const room = 'sea@groups.a.test'
  const prefs = { state: { byJid: { [room]: { unread: 2 } } }, version: 0 }
  localStorage.setItem('tremzorchat-chat-prefs', JSON.stringify(prefs))
  const said = ['q', 'r'].map((id, ts) => message(id, ts + 1, { from: room, mucNick: 'Пётр', encrypted: true }))
  fakeShell({ [`${me}|${room}`]: said })
  const { history, session } = await started()
  await settle()
  history.listStoredGroups()
  expect(session().contacts).toMatchObject([{ jid: room, kind: 'group', lastPreview: 'Пётр: r', unread: 2 }])
})

test('an imported chat is merged once, without texts of the Signal mode, and written like any other', async () => {
  const shell = fakeShell({ [chat]: [message('b', 2)] })
  const { history, ids } = await started()
  await settle()
  const backup = { [chat]: [message('a', 1), message('b', 2), message('s', 3, { cryptoProtocol: 'signal-chat' })] }
  expect(history.importHistory(backup)).toEqual({ added: 1, replaced: 1 })
  expect(history.importHistory(backup)).toEqual({ added: 0, replaced: 0 })
  expect(ids()).toEqual(['a', 'b'])
  await settle(1200)
  expect(shell.calls).toEqual([`put ${me} a b`])
  expect(Object.keys((await history.exportAllHistory()).chats)).toEqual([chat])
})

test('a history from another device brings its order along, also for what the archive has told already', async () => {
  const { history, ids } = await started()
  await settle()
  const at = (id: string, place: number) => message(id, 5000, { place: 5000 * 1024 + place })
  history.importHistory({ [chat]: [at('answer', 1), at('later', 9)] })
  history.importHistory({ [chat]: [at('question', 5), at('answer', 6)] })
  expect(ids()).toEqual(['question', 'answer', 'later'])
})

test('an edit or a removal that can’t be decrypted here is no message once the changed one came from another device', async () => {
  const { history, ids, session } = await started()
  await settle()
  const own = { from: me, to: olga, mine: true }
  const locked = (id: string, ts: number) => message(id, ts, { ...own, body: '🔒', omemoError: true })
  for (const [n, id] of ['text', 'edit', 'other'].entries()) session().addMessage(locked(id, n))
  const proven = { encrypted: true, authenticatedSender: me }
  const text = message('text', 0, { ...own, ...proven, body: 'Новое', edited: true, takenEdits: ['edit', 'later'] })
  history.importHistory({ [chat]: [text] })
  expect(ids()).toEqual(['text', 'other'])
  session().addMessage(locked('later', 3))
  session().addMessages(olga, [locked('edit', 1), locked('text', 0)], 'archive')
  expect(ids()).toEqual(['text', 'other'])
  expect(session().messages[chat]![0]).toMatchObject({ body: 'Новое', edited: true })

  session().addMessage(locked('removal', 4))
  session().markMessageRetracted(olga, text, 'removal')
  const removed = session().messages[chat]![0]!
  session().reset()
  session().setOnline(me)
  for (const [n, id] of ['text', 'edit', 'removal'].entries()) session().addMessage(locked(id, n))
  history.importHistory({ [chat]: [removed] })
  expect(session().messages[chat]).toMatchObject([{ id: 'text', retracted: true }])
})

test('without a store of the shell the history is ready at once', async () => {
  const { history, session } = await started()
  expect([history.isLocalHistoryReady(), await history.waitForLocalHistory(0)]).toEqual([true, true])
  session().addMessage(message('a', 1))
  expect((await history.exportAllHistory()).chats[chat]).toHaveLength(1)
})

test('without a store of the shell missed calls alone come back, at their time, until they are deleted', async () => {
  emptyDatabases()
  const petr = 'petr@a.test'
  const call = (id: string, ts: number, from = olga) => message(id, ts, { from, callEvent: 'missed' })
  const first = await started()
  await settle(10)
  first.session().setContacts([{ jid: olga, name: 'Ольга' }])
  for (const added of [message('text', 1), call('one', 2), call('two', 3), call('his', 4, petr)])
    first.session().addMessage(added)
  await settle(10)

  const second = await started()
  second.session().addMessage(message('new', 5, { from: petr }))
  second.session().clearChat(petr) // before the calls are read
  second.session().addMessage(message('later', 5))
  await settle(10)
  expect([second.ids(), second.session().messages[`${me}|${petr}`]]).toEqual([['one', 'two', 'later'], undefined])
  expect(second.session().messages[chat]?.[0]?.ts).toBe(2)
  second.session().deleteMessageLocal(olga, second.session().messages[chat]![0]!)
  await settle(10)

  const third = await started()
  await settle(10)
  expect(Object.values(third.session().messages).flat()).toMatchObject([{ id: 'two' }])
  third.session().setContacts([{ jid: olga, name: 'Ольга' }])
  expect(third.session().contacts).toMatchObject([{ lastTs: 3 }])
})
