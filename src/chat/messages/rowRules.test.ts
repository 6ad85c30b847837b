import { describe, expect, it, test } from 'vitest'
import { deliveryState } from '@/chat/messages/deliveryState'
import { isFollowUp } from '@/chat/messages/listModel'
import { encryptionLabel, isUnproven, showsOpenLock } from '@/chat/messages/messageEncryption'
import { reactionPickerBox } from '@/chat/messages/ReactionPicker'
import { allReactors } from '@/chat/messages/reactors'
import { readersInDoubt } from '@/chat/messages/readersInDoubt'
import { quotedText, replyAuthorLabel } from '@/chat/messages/replyAuthor'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findQuoted } from '@/core/session/sameMessage'
import type { OutboxPhase } from '@/xmpp/outbox/outboxItems'

const noon = new Date(2026, 4, 9, 12).getTime()
const message = (fields: Partial<ChatMessage>): ChatMessage => ({
  id: 'm1',
  from: fields.mine ? 'me@a.test' : 'anna@a.test',
  to: 'x@a.test',
  body: 'текст',
  ts: noon,
  mine: false,
  encrypted: true,
  ...fields,
})

test.each<[string | undefined, Partial<ChatMessage>, OutboxPhase | undefined, boolean]>([
  ['failed', { receipt: 'failed' }, 'waiting', false],
  ['failed', { receipt: 'sending' }, 'failed', false],
  ['trust', { receipt: 'sending' }, 'trust', false],
  ['waiting', { receipt: 'sending' }, 'waiting', false],
  ['retrying', { receipt: 'sending' }, 'retrying', false],
  ['reader', { receipt: 'sending' }, 'reader', false],
  ['members', { receipt: 'sending' }, 'reader', true],
  ['encrypting', { receipt: 'sending' }, 'inflight', false],
  ['encrypting', { receipt: 'sending' }, undefined, false],
  ['read', { receipt: 'displayed' }, undefined, false],
  ['server', { receipt: 'displayed' }, undefined, true],
  ['server', { receipt: 'delivered' }, undefined, false],
  ['server', {}, undefined, false],
  [undefined, { retracted: true }, undefined, false],
  [undefined, { omemoError: true }, undefined, false],
  [undefined, { callEvent: 'missed' }, undefined, false],
  [undefined, { mine: false }, undefined, false],
])('delivery state %s of %j, %s, in a group: %s', (state, fields, phase, isGroup) => {
  expect(deliveryState(message({ mine: true, ...fields }), { isGroup, phase })).toBe(state)
})

test.each([
  ['gone', 'absent'],
  ['ended', 'ended'],
] as const)('in a group that the user is not in (%s), a text waits for him and not for the line', (absence, state) => {
  const waiting = message({ mine: true, receipt: 'sending' })
  expect(deliveryState(waiting, { isGroup: true, absence, phase: 'waiting' })).toBe(state)
})

describe('a follow-up', () => {
  const first = message({ mucNick: 'Анна' })
  it.each<[boolean, Partial<ChatMessage>]>([
    [true, { ts: noon + 299_999 }],
    [false, { ts: noon + 300_000 }],
    [false, { mucNick: 'Илья' }],
    [false, { mine: true }],
    [false, { retracted: true }],
  ])('%s: %j', (answer, fields) => {
    expect(isFollowUp(message({ mucNick: 'Анна', ts: noon + 1000, ...fields }), first)).toBe(answer)
  })
  it('does not cross midnight', () => {
    const midnight = new Date(2026, 4, 10).getTime()
    expect(isFollowUp(message({ ts: midnight }), message({ ts: midnight - 1 }))).toBe(false)
  })
})

test.each([
  ['', false, 'сообщение'],
  ['ME@a.test/phone', false, 'Вы'],
  ['trip@groups.a.test/Илья', true, 'Илья'],
  ['trip@groups.a.test/Илья', false, 'trip'],
  ['anna@a.test', false, 'Анна Петрова'],
  ['anna@a.test', true, 'сообщение'],
  ['boris@a.test', false, 'boris'],
])('the author of a quote "%s", in a room: %s → %s', (author, isRoom, label) => {
  const chat = { account: 'me@a.test', peer: 'anna@a.test', peerName: 'Анна Петрова', isRoom }
  expect(replyAuthorLabel(author, chat)).toBe(label)
})

test('a quote finds its message by author, since ids may repeat, and under any of its ids', () => {
  const room = 'trip@groups.a.test'
  const theirs = message({ id: 'same', from: room, mucNick: 'Илья' })
  const own = message({ id: 'same', from: 'me@a.test', to: room, mine: true, stanzaIds: [{ by: room, id: 's-7' }] })
  const list = [theirs, own]
  expect(findQuoted(list, 'same', `${room}/Илья`)).toBe(theirs)
  expect(findQuoted(list, 'same', 'me@a.test')).toBe(own)
  expect(findQuoted(list, 's-7', room)).toBe(own)
  const spam = message({ id: 's-7', from: room, to: room, mucNick: room, ts: 2 })
  expect(findQuoted([spam, own], 's-7', room)).toBe(own)
  const older = { ...spam, mucNick: 'Илья', ts: 1 }
  expect(findQuoted([older, spam], 's-7', room)).toBe(older)
})

const LINK = 'aesgcm://share.a.test/1.bin#00ff'

test.each<[string, string | undefined, Partial<ChatMessage> | undefined]>([
  ['как было', 'как было', { body: 'как стало', edited: true }],
  ['Сообщение изменено', undefined, { body: 'как стало', edited: true }],
  ['Сообщение изменено', undefined, { body: 'как стало', edited: true, editedAt: 11 }],
  ['как стало', undefined, { body: 'как стало', edited: true, editedAt: 9 }],
  ['сказано', 'подложено', { body: 'сказано' }],
  ['Сообщение удалено', 'как было', { body: 'Сообщение удалено', edited: true, retracted: true }],
  ['из архива', undefined, { body: 'из архива' }],
  ['…', undefined, undefined],
  ['📎 план.pdf', LINK, { body: LINK, mediaKind: 'file', fileName: 'план.pdf' }],
  ['📎 Файл', LINK, undefined],
])('a quote reads "%s"', (text, replyToBody, quoted) => {
  expect(quotedText(message({ replyToBody, ts: 10 }), quoted && message(quoted))).toBe(text)
})

test('a heart that was given to the former words says so', () => {
  const [anna, boris, gleb] = ['anna@a.test', 'boris@a.test', 'gleb@a.test'] as const
  const reactedAt = { [anna]: 4, [boris]: 6 } // an earlier version doesn't tell when
  const edited = message({ editedAt: 5, reactions: { '❤️': [anna, boris, gleb] }, reactedAt })
  expect(allReactors('dacha@groups.a.test', boris, edited)).toBe(`❤️ ${anna} (до правки), вы, ${gleb}`)
})

test('whoever read a text before it was edited knows its new words once he has read or written something newer', () => {
  const edited = message({ mine: true, ts: 1, editedAt: 5, readBy: ['Анна', 'Борис', 'Вера'] })
  const before = message({ ts: 3, mucNick: 'Анна', readBy: ['Борис', 'Вера'] })
  expect(readersInDoubt(edited, [edited, before])).toEqual(['Анна', 'Борис', 'Вера'])
  const since = message({ ts: 6, mucNick: 'Анна', readBy: ['Борис'] })
  expect(readersInDoubt(edited, [edited, before, since])).toEqual(['Вера'])
  expect(readersInDoubt({ ...edited, editedAt: undefined }, [edited])).toEqual([])
})

test.each<[string | undefined, boolean, boolean, Partial<ChatMessage>]>([
  ['Зашифровано', false, false, {}],
  ['Без шифрования', true, false, { encrypted: false }],
  ['Без шифрования', false, true, { encrypted: false, mine: true, receipt: 'sent' }],
  [undefined, false, false, { encrypted: false, mine: true, receipt: 'sending' }],
  ['Не удалось расшифровать', false, false, { omemoError: true }],
])('encryption "%s", unproven %s, open lock %s: %j', (label, unproven, lock, fields) => {
  const one = message(fields)
  expect([encryptionLabel(one), isUnproven(one, false), showsOpenLock(one, false)]).toEqual([label, unproven, lock])
})

test.each([
  [360, { left: 12, width: 340 }],
  [300, { left: 8, width: 284 }],
])('the reaction picker fits a window %i px wide', (width, box) => {
  expect(reactionPickerBox({ x: width, y: 100 }, { width, height: 800 })).toMatchObject({ ...box, maxHeight: 380 })
})
