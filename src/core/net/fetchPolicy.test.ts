import { expect, test } from 'vitest'
import { isAllowedFetchUrl, isPrivateIpv6, redirectDecision } from '@/core/net/fetchPolicy'

test.each([
  'https://share.test/a?b#c',
  'http://172.32.0.1:8080/',
  'http://100.64.0.1/',
  'http://[2001:db8::1]/',
  'http://[::ffff:8.8.8.8]/',
  'https://LOCAL.test./',
])('%s may be fetched', (url) => {
  expect(isAllowedFetchUrl(url)).toBe(true)
})

test.each([
  '',
  '/relative',
  'ftp://share.test/',
  'https://user:pass@share.test/',
  'http://localhost:3000/',
  'http://a.LOCALHOST./',
  'http://printer.local/',
  'http://0.0.0.0/',
  'http://10.1.2.3/',
  'http://2130706433/', // 127.0.0.1 as one number
  'http://169.254.1.1/',
  'http://172.31.0.1/',
  'http://192.168.0.1/',
  'http://224.0.0.1/',
  'http://[::]/',
  'http://[::1]/',
  'http://[fe80::1]/',
  'http://[fd00::1]/',
  'http://[::ffff:127.0.0.1]/',
])('%s may not', (url) => {
  expect(isAllowedFetchUrl(url)).toBe(false)
})

test('an address inside IPv6 is judged in both written forms', () => {
  const hosts = ['::ffff:10.0.0.1', '::ffff:a00:1', '::ffff:999.0.0.1', '::ffff:8.8.8.8', '::ffff:808:808']
  expect(hosts.map(isPrivateIpv6)).toEqual([true, true, true, false, false])
})

test.each([
  [200, '/x', 'done'],
  [304, null, 'deny'],
  [302, ' ', 'deny'],
  [302, '../b', 'https://share.test/b'],
  [301, 'http://127.0.0.1/', 'deny'],
  [307, 'http://[', 'deny'],
])('%d to %j: %s', (status, location, decision) => {
  expect(redirectDecision('https://share.test/a/c', status, location)).toBe(decision)
})
