import { expect, test, vi } from 'vitest'
import { bareJid, conversationKey, isCabinRoom, jidDomain, localPartOf } from '@/core/jid'

test('a conversation has one key, whoever is named first and however', () => {
  expect(conversationKey('Ivan@a.test/phone', 'olga@a.test')).toBe('ivan@a.test|olga@a.test')
  expect(conversationKey('olga@a.test/x', 'ivan@A.test')).toBe('ivan@a.test|olga@a.test')
})

test.each(['constructor', '__proto__/x'])('a record has no entry for %s before it gets one', (jid) => {
  const record: Record<string, unknown> = {}
  expect(record[bareJid(jid)]).toBeUndefined()
})

test.each([
  ['Ivan@Kavinta.TEST./phone', 'kavinta.test'],
  ['ivan', undefined],
  ['', undefined],
])('domain of %j', (jid, domain) => expect(jidDomain(jid)).toBe(domain))

test('rooms and cabins', () => {
  expect(bareJid('Room@groups.test/Nick/With/Slash')).toBe('room@groups.test')
  expect(isCabinRoom('MUSIC-1@groups.test')).toBe(true)
  expect(isCabinRoom('music-vera@kavinta.test')).toBe(false)
})

test.each([
  ['❤️❤️', '❤❤', true],
  ['❤️❤️', '❤️', false],
  ['Οικογένεια', ' ΟΙΚΟΓΈΝΕΙΑ! ', true],
  ['Οικογένεια', 'Οικογένειες', false],
  ['μ'.repeat(41), 'μ'.repeat(40), true],
  [`${'μ'.repeat(39)}α`, 'μ'.repeat(40), false],
  ['Семья', 'семья!', true],
])('whoever types %j and %j is led to the same group: %j', (one, other, same) => {
  expect(localPartOf(one) === localPartOf(other)).toBe(same)
})

test('a group whose name no address can hold is known by its address as one', () => {
  vi.useFakeTimers({ now: 1_767_000_000_000 })
  for (const name of ['❤️❤️', '家族', '👩🏽‍🚀', '?!', '+++']) expect(localPartOf(name)).toMatch(/^room-[a-z0-9]+$/)
  expect(localPartOf('?!')).toBe(`room-${Date.now().toString(36)}`)
  expect(localPartOf('Дача ❤️')).toBe('дача')
  vi.useRealTimers()
})
