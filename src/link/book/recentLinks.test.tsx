import { beforeEach, expect, it } from 'vitest'
import { formatAgo } from '@/link/book/formatAgo'
import { addRecentLink, forgetRecentLink, getRecentLinks } from '@/link/book/recentLinks'

const ME = 'anna@kavinta.test'
const KEY = 'tremzor.link.recent.v1'
const link = (n: number, id = `10000000${n}`) => ({ jid: `p${n}@kavinta.test/desk`, id, name: ` P${n} `, at: n })
const people = () => getRecentLinks(ME).map(({ name }) => name)

beforeEach(() => localStorage.clear())

it('keeps the last six computers, one a contact', () => {
  for (let n = 1; n <= 7; n++) addRecentLink(ME, link(n))
  expect(people()).toEqual(['P7', 'P6', 'P5', 'P4', 'P3', 'P2'])
  addRecentLink(`${ME}/phone`, { ...link(3, '999 999 999'), at: 9 })
  expect(getRecentLinks(ME)[0]).toEqual({ jid: 'p3@kavinta.test', id: '999999999', name: 'P3', at: 9 })
  addRecentLink(ME, { ...link(8), id: '12' })
  expect(people()).toEqual(['P3', 'P7', 'P6', 'P5', 'P4', 'P2'])
})

it('forgets a contact, and other accounts keep theirs', () => {
  addRecentLink(ME, link(1))
  addRecentLink('boris@kavinta.test', link(2))
  forgetRecentLink(ME, 'P1@kavinta.test')
  expect(Object.keys(JSON.parse(localStorage.getItem(KEY)!) as object)).toEqual(['boris@kavinta.test'])
})

it('hostile: damaged entries are none', () => {
  const stored = [null, 1, { jid: 1 }, { ...link(1), at: '5' }, { ...link(2), name: 5 }]
  for (const text of ['{', '[]', '1', JSON.stringify({ [ME]: {} })]) {
    localStorage.setItem(KEY, text)
    expect(people()).toEqual([])
  }
  localStorage.setItem(KEY, JSON.stringify({ [ME]: stored }))
  expect(people()).toEqual(['p2'])
})

it.each([
  [59, 'только что'],
  [60, '1 мин назад'],
  [24 * 3600 - 60, '23 ч назад'],
  [47 * 3600, 'вчера'],
  [48 * 3600, '07.03'],
  [-5, 'только что'],
])('%i seconds ago: %s', (seconds, text) => {
  const now = new Date(2026, 2, 9, 12).getTime()
  expect(formatAgo(now - seconds * 1000, now)).toBe(text)
})
