/*
 * Checks how shared text becomes a link and a title, which links count as Yandex Music, and how a
 * share travels from the address or the Android plugin to the one who takes it. The intake keeps
 * its state in module variables, so tests that start it work on a fresh copy from newRun, while
 * the plain functions use the static import.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type * as ShareIntake from '@/media/share/shareIntake'
import { extractLink, isYandexMusicLink, titleFromShareText } from '@/media/share/shareIntake'

// Window and address outlive a test, and leftovers would steer the next intake.
afterEach(() => {
  delete window.tremzorNative
  history.replaceState(null, '', '/')
})

/** The module as a new run of the program loads it. */
async function newRun(): Promise<typeof ShareIntake> {
  // Without the reset the import returns the cached module, whose started flag makes a second
  // startShareIntake do nothing.
  vi.resetModules()
  return import('@/media/share/shareIntake')
}

// The rows cover trailing punctuation, the fallback title for a bare link, text without a link,
// and the cut from 130 letters to 120.
test.each([
  ['Песня: https://a.test/x).', 'https://a.test/x', 'Песня'],
  ['https://a.test/x', 'https://a.test/x', 'запасное'],
  ['просто слова', '', 'просто слова'],
  [`${'я'.repeat(130)} http://a.test`, 'http://a.test', 'я'.repeat(120)],
])('%s', (text, link, title) => {
  expect([extractLink(text), titleFromShareText(text, 'запасное')]).toEqual([link, title])
})

// The third link merely begins with a known host, and the fourth lacks the slash that must follow
// the host.
test.each([
  ['https://music.yandex.ru/album/1', true],
  ['http://ya.cc/t/1', true],
  ['https://music.yandex.ru.evil.test/', false],
  ['https://music.yandex.ru', false],
  ['ftp://music.yandex.ru/', false],
])('%s leads to Yandex Music: %s', (link, does) => {
  expect(isYandexMusicLink(link)).toBe(does)
})

test('a link in the address is taken, and only its own parameters go', async () => {
  const share = 'share_text=%D0%9F%D1%80%D0%B8%D0%B2%D0%B5%D1%82%20https%3A%2F%2Fa.test%2Fx'
  history.replaceState({ kept: true }, '', `/?${share}&lang=ru`)
  const { startShareIntake, takeSharedLink, peekSharedLink } = await newRun()
  startShareIntake()
  expect(takeSharedLink()).toMatchObject({ url: 'https://a.test/x', title: 'Привет', source: 'web' })
  expect(peekSharedLink()).toBeUndefined()
  expect(location.href.endsWith('/?lang=ru')).toBe(true)
  expect(history.state).toEqual({ kept: true })
})

test('Android delivers one share twice: it counts once, until it is taken', async () => {
  // Replaced by the intake's own listener as soon as startShareIntake calls addListener.
  let share = (_payload: object) => {}
  const payload = { text: 'https://a.test/x', subject: 'Тема', at: 1000 }
  const Share = {
    addListener: async (_event: string, listener: typeof share) => (share = listener),
    // 5999 - 1000 = 4999 ms, just inside the 5000 ms in which equal links are one share.
    takePending: async () => ({ ...payload, at: 5999 }),
  }
  window.tremzorNative = { platform: 'android', plugins: { Share } }
  const { startShareIntake, takeSharedLink, onSharedLink } = await newRun()
  const heard = vi.fn()
  onSharedLink(heard)
  startShareIntake()
  share(payload)
  // Lets the result of takePending arrive, after the direct delivery.
  await Promise.resolve()
  expect(heard).toHaveBeenCalledTimes(1)
  expect(takeSharedLink()).toMatchObject({ title: 'Тема', at: 1000, source: 'android' })
  share(payload)
  expect(heard).toHaveBeenCalledTimes(2)
})
