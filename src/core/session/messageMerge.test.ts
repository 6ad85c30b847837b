import { expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { mergeMessageUpdate } from '@/core/session/messageMerge'
import { messagePreviewText } from '@/core/session/messagePreview'

const olga = 'olga@a.test'
const room = 'room@groups.test'
const failed: ChatMessage = {
  id: 'm1',
  from: olga,
  to: 'ivan@a.test',
  body: '🔒',
  ts: 1,
  mine: false,
  omemoError: true,
  omemoTrustHelp: true,
  recoveryRequest: { requestedAt: 1, expiresAt: 2, state: 'waiting' },
}
const opened: ChatMessage = {
  ...failed,
  body: 'Привет',
  omemoError: undefined,
  omemoTrustHelp: undefined,
  recoveryRequest: undefined,
  encrypted: true,
  authenticatedSender: olga,
}
const inRoom = { from: room, to: room, mucNick: 'Ольга' }

test('a copy that opens replaces the text and ends the request for it', () => {
  expect(mergeMessageUpdate({ ...failed, receipt: 'sent' }, opened)).toEqual({ ...opened, receipt: 'sent' })
})

test('a copy from another device tells who has read the message, and what moved them', () => {
  const here = { ...opened, ...inRoom, readBy: ['Пётр'], reactions: { '🔥': [olga] }, reactedAt: { [olga]: 2 } }
  const there = {
    ...opened,
    ...inRoom,
    readBy: ['Вера'],
    reactions: { '❤️': [olga, 'vera@a.test'] },
    reactedAt: { [olga]: 1 },
  }
  expect(mergeMessageUpdate(here, there)).toMatchObject({
    readBy: ['Пётр', 'Вера'],
    reactions: { '🔥': [olga], '❤️': ['vera@a.test'] },
  })
  expect(mergeMessageUpdate(here, { ...opened, ...inRoom })).toBeUndefined()
})

test.each([
  ['not encrypted', failed, { ...opened, encrypted: false }],
  ['of an unproven sender', failed, { ...opened, authenticatedSender: undefined }],
  ['of another sender', failed, { ...opened, authenticatedSender: 'eve@a.test' }],
  ['of another message', failed, { ...opened, id: 'm2' }],
  ['for the program only', failed, { ...opened, body: 'urn:tremzor:room-invite:1\n{}' }],
  ['of a room message whose sender was never proven', { ...failed, ...inRoom }, { ...opened, ...inRoom }],
  [
    'of a room message by somebody who took its nick',
    { ...failed, ...inRoom, expectedSender: 'eve@a.test' },
    { ...opened, ...inRoom },
  ],
  ['of a message that can be read', { ...opened, body: 'Раньше' }, opened],
])('a copy %s changes nothing', (_, stored, incoming) => expect(mergeMessageUpdate(stored, incoming)).toBeUndefined())

test('a locked text says why it is locked now, unless its author has edited it since', () => {
  const lost = { ...failed, body: '🔒 Само оно не откроется.', omemoTrustHelp: undefined }
  expect(mergeMessageUpdate(failed, lost)).toEqual(lost)
  expect(mergeMessageUpdate({ ...failed, edited: true }, lost)).toBeUndefined()
})

test('a room message is repaired when its stored copy names the same proven sender', () => {
  const merged = mergeMessageUpdate({ ...failed, ...inRoom, authenticatedSender: olga }, { ...opened, ...inRoom })
  expect(merged?.body).toBe('Привет')
})

test('an own text that was written before the room told the nick opens the archive’s copy of it', () => {
  const own = { from: olga, to: room, mine: true, stanzaIds: [{ by: room, id: 's1' }] }
  expect(mergeMessageUpdate({ ...failed, ...own, mucNick: 'Ольга' }, { ...opened, ...own })?.body).toBe('Привет')
})

test('what a room replayed of somebody who had left gets its author from the archive, and none from another text', () => {
  const stanzaIds = [{ by: room, id: 'a1' }]
  const replayed: ChatMessage = { ...failed, ...inRoom, omemoError: undefined, stanzaIds }
  const archived = { ...replayed, expectedSender: 'eve@a.test' }
  expect(mergeMessageUpdate(replayed, archived)).toMatchObject({ expectedSender: 'eve@a.test' })
  expect(mergeMessageUpdate({ ...replayed, expectedSender: olga }, archived)).toBeUndefined()
})

test.each([
  ['boris', 'boris@kavinta.test', 'boris: Переведи денег'],
  ['boris 2', 'boris@kavinta.test', 'boris 2: Переведи денег'],
  ['boris', 'eve@kavinta.test', 'eve: Переведи денег'],
  ['boris', 'boris@evil.test', 'boris@evil.test: Переведи денег'],
  ['boris', undefined, 'boris (?): Переведи денег'],
])('the list of chats lends nobody’s name: %s, written by %s', (mucNick, expectedSender, line) => {
  const text = { ...failed, from: room, mucNick, expectedSender, omemoError: undefined, body: 'Переведи денег' }
  expect(messagePreviewText(text)).toBe(line)
})

test.each([
  [
    'live first, then both from the archive',
    [
      ['a', 1300],
      ['a', 1000, true],
      ['b', 9000, true],
    ],
  ],
  [
    'the repeat first, and once more at the end',
    [
      ['b', 9000, true],
      ['a', 1000, true],
      ['b', 9000, true],
    ],
  ],
  [
    'both live on a slow clock',
    [
      ['a', 100],
      ['b', 800],
      ['b', 9000, true],
      ['a', 1000, true],
    ],
  ],
] as [string, [string, number, true?][]][])(
  'a text that was sent twice stands where it came first: %s',
  (_, copies) => {
    const [first, ...others] = copies.map(([id, ts, fromArchive]): ChatMessage => ({
      ...opened,
      ...inRoom,
      ts,
      fromArchive,
      stanzaIds: [{ by: room, id }],
    }))
    const merged = others.reduce((stored, copy) => mergeMessageUpdate(stored, copy) ?? stored, first!)
    expect(merged.ts).toBe(1000)
    expect(merged.stanzaIds).toHaveLength(2)
  },
)

test('of two entries the first is the one that stands higher, or was there earlier at the same place', () => {
  const entry = (id: string, ts: number, place: number): ChatMessage => ({
    ...opened,
    ts,
    place,
    fromArchive: true,
    stanzaIds: [{ by: room, id }],
  })
  const both = [{ id: 'a' }, { id: 'b' }]
  const higher = mergeMessageUpdate(entry('b', 1001, 20), entry('a', 1009, 10))
  expect(higher).toMatchObject({ ts: 1009, place: 10, stanzaIds: both })
  const earlier = mergeMessageUpdate(entry('b', 30_000, 10), entry('a', 1000, 10))!
  expect(earlier).toMatchObject({ ts: 1000, place: 10, stanzaIds: both })
  expect(mergeMessageUpdate(earlier, entry('b', 30_000, 20))).toBeUndefined()
})

test('only a later request for the text replaces the stored one', () => {
  const request = (requestedAt: number) => ({
    ...failed,
    recoveryRequest: { requestedAt, expiresAt: 9, state: 'failed' as const },
  })
  expect(mergeMessageUpdate(failed, request(1))).toBeUndefined()
  expect(mergeMessageUpdate(failed, request(10))).toBeUndefined()
  expect(mergeMessageUpdate(failed, request(5))?.recoveryRequest).toEqual({
    requestedAt: 5,
    expiresAt: 9,
    state: 'failed',
  })
})

test('another copy adds the ids that its servers gave', () => {
  const [a, b] = [
    { by: room, id: '1' },
    { by: olga, id: '1' },
  ]
  expect(mergeMessageUpdate({ ...opened, stanzaIds: [a] }, { ...opened, stanzaIds: [b, a] })?.stanzaIds).toEqual([a, b])
  expect(mergeMessageUpdate({ ...opened, stanzaIds: [a, b] }, { ...opened, stanzaIds: [a] })).toBeUndefined()
})

test('the server tells when a text was said', () => {
  const archived: ChatMessage = { ...opened, ts: 5000, fromArchive: true }
  expect(mergeMessageUpdate({ ...opened, ts: 65_300 }, archived)?.ts).toBe(5000)
  expect(mergeMessageUpdate(archived, { ...opened, ts: 65_300 })).toBeUndefined()
  const own = { mine: true, originId: 'm1' }
  expect(mergeMessageUpdate({ ...opened, ts: 65_300, ...own }, { ...archived, ...own })?.ts).toBe(5000)
  expect(mergeMessageUpdate({ ...opened, ts: 65_300, mine: true }, { ...archived, ...own })?.ts).toBe(5000)
})

test('an own text that a server hands back is no longer under way', () => {
  const own: ChatMessage = { ...opened, mine: true }
  const sent: ChatMessage = { ...own, receipt: 'delivered' }
  expect(mergeMessageUpdate({ ...own, receipt: 'failed', sendError: 'Не отправилось' }, sent)).toEqual(sent)
  expect(mergeMessageUpdate(sent, { ...own, receipt: 'sending' })).toBeUndefined()
})

test('an own text that was stored before it left learns that it left encrypted', () => {
  const own = { ...opened, mine: true }
  expect(mergeMessageUpdate({ ...own, encrypted: false, receipt: 'sending' }, own)?.encrypted).toBe(true)
})

test('an own text that was edited before it left gets those words from the archive, but not those of an older copy', () => {
  const own: ChatMessage = { ...opened, mine: true, mediaKind: 'text', receipt: 'sent' }
  const archived: ChatMessage = { ...own, body: 'Привет!', stanzaIds: [{ by: own.from, id: 'S1' }] }
  expect(mergeMessageUpdate({ ...own, encrypted: false }, archived)).toEqual(archived)
  expect(mergeMessageUpdate({ ...own, edited: true }, archived)?.body).toBe(own.body)
  expect(mergeMessageUpdate(archived, own)).toBeUndefined()
})

test('a video note whose link got lost with the program gets it back from the archive', () => {
  const link = 'aesgcm://share.test/note#key'
  const note: ChatMessage = { ...opened, mine: true, mediaKind: 'videonote', body: link, mediaUrl: link }
  const bubble: ChatMessage = { ...note, body: '', mediaUrl: 'blob:gone', encrypted: undefined, receipt: 'sent' }
  expect(mergeMessageUpdate(bubble, note)).toEqual({ ...note, receipt: 'sent' })
  expect(mergeMessageUpdate({ ...bubble, retracted: true }, note)).toBeUndefined()
})

test('an invitation whose words came back first still lets in', () => {
  const cabinInvite = { room: 'music-1@groups.kavinta.test', issuedAt: 5 }
  const invitation = { ...failed, omemoError: undefined, encrypted: true, body: 'Жду тебя' }
  expect(mergeMessageUpdate(invitation, { ...invitation, cabinInvite })).toMatchObject({ cabinInvite })
  expect(mergeMessageUpdate({ ...invitation, body: 'Не жду' }, { ...invitation, cabinInvite })).toBeUndefined()
})
