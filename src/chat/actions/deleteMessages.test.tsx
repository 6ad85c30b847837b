import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  askToDeleteForEveryone,
  askToDeleteForMe,
  deleteSelectedForEveryone,
  withdrawQueuedMessage,
} from '@/chat/actions/deleteMessages'
import { useConfirmDialog } from '@/core/ask/confirm'
import { conversationKey } from '@/core/jid'
import { toastRoot } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { AT_ONCE, type OutboxItem } from '@/xmpp/outbox/outboxItems'
import { createTextOutbox, type TextOutbox } from '@/xmpp/outbox/textOutbox'

const me = 'me@a.test'
const peer = 'anna@a.test'
const message = (id: string, mine: boolean): ChatMessage => ({
  id,
  from: mine ? me : peer,
  to: mine ? peer : me,
  body: id,
  ts: 1,
  mine,
  receipt: 'sending',
})
const list = [message('own1', true), message('a', false), message('own2', true), message('b', false)]
const stored = () => useSession.getState().messages[conversationKey(me, peer)]!
const toasts = () => [...toastRoot().querySelectorAll('.toast-text')].map((toast) => toast.textContent)

/** Answers yes to the question that is asked next, and gives its text. */
const agree = () =>
  vi.waitFor(() => {
    const question = useConfirmDialog.getState()
    if (!question) throw new Error('nothing asked')
    question.answer(true)
    return question.message
  })

let outbox: TextOutbox
const before = useSession.getState()

/** An own message that still waits in the queue. */
function queue(id: string, wireAttempted: boolean): void {
  const item: OutboxItem = { id, to: peer, body: id, ts: 1, state: AT_ONCE, attempts: 0, wireAttempted }
  outbox.enqueue(item)
}

beforeEach(() => {
  useSession.setState({ jid: me, contacts: [], messages: { [conversationKey(me, peer)]: list } })
  outbox = createTextOutbox({
    account: () => me,
    online: () => false,
    transmit: () => Promise.reject(new Error('offline')),
    ensureBubble: () => {},
    storage: null,
  })
})
afterEach(() => {
  outbox.stop()
  toastRoot().remove()
  useSession.setState(before, true)
})

test('a text that never went out is taken back here, and nothing goes to the network', () => {
  queue('own1', false)
  expect(withdrawQueuedMessage(peer, list[0]!)).toBe(true)
  expect(stored().map(({ id }) => id)).toEqual(['a', 'own2', 'b'])
})

/** What the others are still to delete. */
const deletions = () => outbox.items().flatMap(({ change }) => (change?.kind === 'retract' ? change.targetId : []))

test('a text that may have arrived is deleted at the other end too, and stays here until then', async () => {
  queue('own1', true)
  const done = askToDeleteForEveryone(peer, list[0]!, false)
  await agree()
  await done
  expect([deletions(), outbox.has('own1'), stored().length]).toEqual([['own1'], false, 4])
})

test.each<[string, Partial<ChatMessage>, isOffered: boolean]>([
  ['was just sent can still be deleted for all', {}, true],
  ['is old is done with', { ts: 1 }, false],
  ['never left is done with', { receipt: 'failed' }, false],
  ['somebody else wrote is done with', { mine: false }, false],
])('what is deleted only here and %s', async (_, fields, isOffered) => {
  const text = { ...message('t1', true), ts: Date.now(), receipt: 'sent' as const, encrypted: true, ...fields }
  useSession.setState({ messages: { [conversationKey(me, peer)]: [text] } })
  const done = askToDeleteForMe(peer, text)
  await agree()
  await done
  expect(stored()).toEqual([])
  toastRoot().querySelector<HTMLElement>('.toast-action')?.click()
  expect(deletions()).toEqual(isOffered ? ['t1'] : [])
})

test.each<[string, wireAttempted: boolean, Partial<ChatMessage>, deletedAtOthers: string[]]>([
  ['may have left in a tunnel is deleted for all', true, {}, ['own1']],
  ['still waits for its turn just stays here', false, {}, []],
  ['the server has, but the queue still holds, is deleted only here', true, { receipt: 'sent' }, []],
  ['was refused is deleted only here', true, { receipt: 'failed' }, []],
])('an own text deleted here that %s', async (_, wireAttempted, fields, deletedAtOthers) => {
  queue('own1', wireAttempted)
  const done = askToDeleteForMe(peer, list[0]!)
  const now = { ...list[0]!, ...fields } // the menu was opened before
  useSession.setState({ messages: { [conversationKey(me, peer)]: [now, list[1]!] } })
  await agree()
  await done
  expect([stored().map(({ id }) => id), deletions()]).toEqual([['a'], deletedAtOthers])
})

test('with a person only own messages go; in a room equal failures are told once', async () => {
  const progress: string[] = []
  const job = { peer, isRoom: false, onProgress: (text: string) => progress.push(text) }
  const done = deleteSelectedForEveryone({ ...job, selected: list })
  expect(await agree()).toContain('Удалить 2 своих сообщения у всех?')
  await done
  expect(deletions()).toEqual(['own1', 'own2'])

  expect(await deleteSelectedForEveryone({ ...job, selected: [list[1]!] })).toBe(false)
  expect(toasts().at(-1)).toBe('В личке удалить у всех можно только свои сообщения.')

  const inRoom = deleteSelectedForEveryone({ ...job, isRoom: true, selected: list })
  await agree()
  await inRoom
  expect(progress).toEqual(['3 из 4', '4 из 4'])
  expect(toasts().at(-1)).toBe('Удалено 0 из 2.\n\nНе получилось:\nНет соединения с сервером')
})

test('whoever deletes from a new device what he wrote on the old one hears when it goes', async () => {
  const old: ChatMessage = { ...message('old', true), receipt: 'sent', omemoError: true }
  const ask = async () => {
    void askToDeleteForEveryone(peer, old, false)
    return agree()
  }
  expect(await ask()).toContain('исчезнет, когда другие подтвердят это устройство.')
  const read: ChatMessage = { ...message('new', true), receipt: 'displayed' }
  useSession.setState({ messages: { [conversationKey(me, peer)]: [old, read] } })
  expect(await ask()).toContain('• В Tremzor – исчезнет.')
})
