import { expect, test } from 'vitest'
import {
  createEndpointSelector,
  normalizeManagedEndpoint,
  PRIMARY_XMPP_ENDPOINT as primary,
  SECONDARY_XMPP_ENDPOINT as secondary,
} from '@/xmpp/session/endpointSelector'

const anna = 'anna@kavinta.test'

test.each([
  ['wss://kavinta.test/xmpp-websocket', primary],
  ['wss://KAVINTA.test./xmpp-websocket', primary],
  ['wss://update.kavinta.test/xmpp-websocket', secondary],
  ['ws://kavinta.test/xmpp-websocket', null],
  ['wss://kavinta.test:8443/xmpp-websocket', null],
  ['wss://user@kavinta.test/xmpp-websocket', null],
  ['wss://kavinta.test/xmpp-websocket?a', null],
  ['wss://kavinta.test/ws', null],
  ['wss://other.test/xmpp-websocket', null],
  ['kavinta.test', null],
])('%s names the managed endpoint %s', (url, endpoint) => expect(normalizeManagedEndpoint(url)).toBe(endpoint))

test('alternates after each failure, until another account or address comes', () => {
  const selector = createEndpointSelector()
  const begin = (account = anna, url = primary) => selector.begin(account, 'kavinta.test', url, true)
  const first = begin()
  expect(first).toEqual({ service: primary, managed: true })
  expect(selector.failed(first)).toBe(true)
  expect(selector.failed(first)).toBe(false) // a second word about the same failure
  const second = begin()
  expect(second.service).toBe(secondary)
  expect(begin().service).toBe(secondary) // it didn't fail
  expect(selector.failed(second)).toBe(false) // too late: another attempt runs
  expect(begin('boris@kavinta.test').service).toBe(primary)
  expect(begin(anna, secondary).service).toBe(secondary)
})

test.each([
  ['another domain', anna, 'other.test', true],
  ['an account of another domain', 'anna@other.test', 'kavinta.test', true],
  ['a switched-off choice', anna, 'kavinta.test', false],
])('leaves the address alone for %s', (_case, account, domain, enabled) => {
  const selector = createEndpointSelector()
  const attempt = selector.begin(account, domain, primary, enabled)
  expect(attempt).toEqual({ service: primary, managed: false })
  expect(selector.failed(attempt)).toBe(false)
})
