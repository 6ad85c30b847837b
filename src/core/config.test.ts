import { expect, test } from 'vitest'
import { chosenWebsocketUrl, cleanTelegramBotToken, isLegacyHost, pickTurnHost, websocketUrlFor } from '@/core/config'
import { DEFAULT_TURN_HOST, DEFAULT_XMPP_DOMAIN, DENIED_TELEGRAM_BOT, LEGACY_HOST } from '@/core/deployment'

test.each([
  ['a.test', '', 'wss://a.test/xmpp-websocket'],
  ['a.test', 'wss://a.test/other', 'wss://a.test/xmpp-websocket'],
  ['a.test', 'ws://a.test:5280/ws', 'ws://a.test:5280/ws'],
  ['a.test', 'wss://b.test/ws', 'wss://b.test/ws'],
  ['a.test', 'ftp://b.test/ws', 'wss://a.test/xmpp-websocket'],
  ['a.test', 'wss://b.test/ws#x', 'wss://a.test/xmpp-websocket'],
  ['', 'wss://b.test/ws', ''],
  [DEFAULT_XMPP_DOMAIN, `wss://x.${LEGACY_HOST}/ws`, `wss://${DEFAULT_XMPP_DOMAIN}/xmpp-websocket`],
])('address of %j with %j configured', (domain, configured, expected) => {
  expect(websocketUrlFor(domain, configured)).toBe(expected)
})

test('the standard address of an earlier domain never receives the next login', () => {
  const stored = { xmppDomain: 'a.test', xmppWsUrl: websocketUrlFor('a.test') }
  expect(websocketUrlFor('b.test', chosenWebsocketUrl(stored))).toBe('wss://b.test/xmpp-websocket')
  expect(chosenWebsocketUrl({ xmppDomain: 'a.test', xmppWsUrl: 'wss://proxy.test/ws' })).toBe('wss://proxy.test/ws')
  expect(chosenWebsocketUrl({ xmppWsUrl: websocketUrlFor(DEFAULT_XMPP_DOMAIN) })).toBe('')
})

test('the retired host is known in every spelling and never used for relays', () => {
  for (const host of [LEGACY_HOST, ` ${LEGACY_HOST.toUpperCase()}. `, `turn.${LEGACY_HOST}`])
    expect(isLegacyHost(host)).toBe(true)
  expect(isLegacyHost(`not-${LEGACY_HOST}`)).toBe(false)
  expect(pickTurnHost(`turn.${LEGACY_HOST}`)).toBe(DEFAULT_TURN_HOST)
})

test('the denied bot is refused with and without blanks', () => {
  expect(cleanTelegramBotToken(` ${DENIED_TELEGRAM_BOT}:x `)).toBe('')
  expect(cleanTelegramBotToken(' 5:x ')).toBe('5:x')
})
