import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { discoverIceServers } from '@/calls/ice/discoverIceServers'
import { iceCacheStamp, isIceCacheFresh } from '@/calls/ice/iceCache'
import { buildIceServers, hasTurn, mergeIceServers, sanitizeIceServers } from '@/calls/ice/iceServers'
import { classifyIceUrl } from '@/calls/ice/iceUrl'
import { tries } from '@/core/testing/tries'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'

const login = { username: 'u', credential: 'c' }

test.each([
  ['stun:a.b', 'stun udp'],
  ['STUNS:a.b:5349', 'stun tls'],
  ['stun:a.b?transport=udp', null],
  ['turn:[::1]:3478', 'turn udp'],
  ['turn:a.b?transport=TCP', 'turn tcp'],
  ['turns:a.b', 'turn tls'],
  ['turns:a.b:1?transport=udp', 'turn unknown'],
  ['turn:::1:3478', null],
  ['turn:a.b:0', null],
  ['turn:a.b:65536', null],
  ['turn:a b', null],
  ['http://a.b', null],
  [7, null],
])('the address %s', (url, meaning) => {
  const found = classifyIceUrl(url)
  expect(found && `${found.server} ${found.transport}`).toBe(meaning)
})

test('a list keeps what every browser takes, and relays only with their login', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(sanitizeIceServers([{ urls: ['stun:a', 'turn:b', 'http://c', 'stun:::1:2', ''] }])).toEqual([
    { urls: 'stun:a' },
  ])
  expect(warn).toHaveBeenCalledOnce()
  expect(sanitizeIceServers([{ urls: 'turn:b', username: ' ', credential: 'c' }])).toEqual(buildIceServers())
  expect(mergeIceServers([], [{ urls: ['turn:b', 'turns:b'], username: ' u ', credential: 'c' }])).toEqual([
    { urls: ['turn:b', 'turns:b'], ...login },
  ])
  expect(hasTurn(buildIceServers())).toBe(false)
  expect(hasTurn(buildIceServers(login))).toBe(true)
})

const answered = (...services: Record<string, string>[]) => {
  const answer = xml(
    'iq',
    {},
    xml(
      'services',
      { xmlns: 'urn:xmpp:extdisco:2' },
      services.map((s) => xml('service', s)),
    ),
  )
  return { iqCaller: { request: () => Promise.resolve(answer) } } as unknown as XmppClient
}

test('a domain’s announcement: odd services cost nothing but themselves', async () => {
  const password = 'c'
  const servers = await discoverIceServers(
    answered(
      { type: 'STUN', host: '2001:db8::1', username: 'u', password },
      { type: 'turns', host: 'a', username: 'u', password },
      { type: 'turn', host: 'a', port: '1', transport: 'TCP', username: 'u', password },
      { type: 'turn', host: 'a' },
      { type: 'turn', host: 'turn.old-space.test', username: 'u', password },
      { type: 'turn', host: 'a b', username: 'u', password },
      { type: 'turn', host: 'a', transport: 'sctp', username: 'u', password },
      { type: 'ftp', host: 'a' },
      { type: 'stun' },
    ),
    'kavinta.test',
  )
  expect(servers).toEqual([
    { urls: 'stun:[2001:db8::1]:3478' },
    { urls: 'turns:a:5349?transport=udp', ...login },
    { urls: 'turn:a:1?transport=tcp', ...login },
  ])
  expect(await discoverIceServers(answered(), 'kavinta.test')).toEqual(buildIceServers())
  const silent = { iqCaller: { request: () => Promise.reject(new Error('timeout')) } } as unknown as XmppClient
  expect(await discoverIceServers(silent, 'kavinta.test')).toEqual([])
})

test('hostile announcements leave only what a browser can read', async () => {
  const text = fc.oneof(fc.constantFrom('turn', 'stuns', 'a.b', '::1', '[::1', '99999', '-1', 'tcp'), fc.string())
  const service = fc.record({ type: text, host: text, port: text, transport: text }, { requiredKeys: [] })
  await fc.assert(
    fc.asyncProperty(fc.array(service, { maxLength: 4 }), async (services) => {
      const found = await discoverIceServers(
        answered(...services.map((each) => ({ username: 'u', password: 'c', ...each }))),
        'a.b',
      )
      expect(found.length).toBeGreaterThan(0)
      for (const { urls } of found) expect([urls].flat().every(classifyIceUrl)).toBe(true)
    }),
    tries(200),
  )
})

test('a list is fresh for an hour, unless it is empty or from the future', () => {
  const now = 10_000_000
  expect(isIceCacheFresh(now - 3_599_999, now)).toBe(true)
  expect(isIceCacheFresh(now - 3_600_000, now)).toBe(false)
  expect(isIceCacheFresh(now + 1, now)).toBe(false)
  expect(isIceCacheFresh(iceCacheStamp(0, now), now)).toBe(false)
})
