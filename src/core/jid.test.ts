import { expect, test } from 'vitest'
import { bareJid, conversationKey, isCabinRoom, jidDomain } from '@/core/jid'

test('a conversation has one key, whoever is named first and however', () => {
  expect(conversationKey('Ivan@a.test/phone', 'olga@a.test')).toBe('ivan@a.test|olga@a.test')
  expect(conversationKey('olga@a.test/x', 'ivan@A.test')).toBe('ivan@a.test|olga@a.test')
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
