import { afterEach, expect, test, vi } from 'vitest'
import { detectPlatform, isMobileShell, looksLikePhone } from '@/core/platform/detect'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['narrow', 900, 900, 'fine', true],
  ['a tablet held upright', 1000, 1300, 'coarse', true],
  ['a small window with a mouse', 1000, 700, 'fine', false],
  ['a phone held sideways', 1200, 480, 'coarse', true],
  ['a large touch screen', 1900, 1000, 'coarse', false],
])('%s: %i x %i with a %s pointer', (_what, innerWidth, innerHeight, pointer, phone) => {
  const matchMedia = (query: string) => ({ matches: query === `(pointer: ${pointer})` })
  vi.stubGlobal('window', { innerWidth, innerHeight, matchMedia })
  expect(looksLikePhone()).toBe(phone)
})

test.each([
  [{ tremzorchat: { platform: 'win32' } }, 'desktop', false],
  [{ tremzorchat: { platform: 'android' } }, 'android', true],
  [{ tremzorNative: { platform: 'android', plugins: {} } }, 'android', true],
  [{}, 'android', true],
])('%j is %s', (page, platform, mobile) => {
  vi.stubGlobal('window', page)
  expect(detectPlatform()).toBe(platform)
  expect(isMobileShell()).toBe(mobile)
})
