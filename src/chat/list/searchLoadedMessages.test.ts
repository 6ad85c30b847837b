import { expect, it } from 'vitest'
import { MAX_SEARCH_HITS, searchLoadedMessages, searchSnippet } from '@/chat/list/searchLoadedMessages'
import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'

const account = 'me@x.y'

function chat(jid: string, messages: Partial<ChatMessage>[]) {
  const base = { from: jid, to: account, body: '', mine: false }
  const list = messages.map((fields, n): ChatMessage => ({ ...base, id: `m${n}`, ts: n, ...fields }))
  return [conversationKey(account, jid), list] as const
}

const search = (query: string, ...chats: (readonly [string, ChatMessage[]])[]) =>
  searchLoadedMessages({
    account: `${account}/phone`,
    contacts: chats.map(([key]) => ({ jid: key.split('|').find((jid) => jid !== account)!, name: '' })),
    messages: Object.fromEntries(chats),
    query,
  })

it('finds the newest messages first, by text before file name', () => {
  const anna = chat('anna@x.y', [
    { body: 'Камень и вода', ts: 5 },
    { body: 'aesgcm://x/камень#1', mediaKind: 'file', fileName: 'Камень.pdf', ts: 9, mine: true },
  ])
  const boris = chat('boris@x.y', [{ body: 'большой  КАМЕНЬ', ts: 7 }])
  const cabin = chat('music-1@groups.x.y', [{ body: 'камень', ts: 8 }])
  expect(
    search(' камень', anna, boris, cabin).map(({ jid, field, sender, snippet }) => [jid, field, sender, snippet]),
  ).toEqual([
    ['anna@x.y', 'fileName', 'me', 'Камень.pdf'],
    ['boris@x.y', 'body', 'boris@x.y', 'большой КАМЕНЬ'],
    ['anna@x.y', 'body', 'anna@x.y', 'Камень и вода'],
  ])
  expect(search('к', anna)).toEqual([])
})

it('stops at a number that one can look through', () => {
  const many = chat(
    'anna@x.y',
    Array.from({ length: MAX_SEARCH_HITS + 1 }, () => ({ body: 'да, да' })),
  )
  const hits = search('да', many)
  expect([hits.length, hits[0]!.msgId]).toEqual([MAX_SEARCH_HITS, `m${MAX_SEARCH_HITS}`])
})

it('cuts a long text around the hit', () => {
  const text = `${'а'.repeat(300)}камень${'б'.repeat(300)}`
  expect(searchSnippet(text, 300, 6)).toBe(`…${'а'.repeat(24)}камень${'б'.repeat(60)}…`)
  expect(searchSnippet('камень', 0, 6)).toBe('камень')
})
