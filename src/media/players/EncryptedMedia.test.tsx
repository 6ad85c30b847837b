import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getLocalErrors } from '@/core/log/errorJournal'
import { button, mount } from '@/look/testing/mount'
import { mediaObjectUrl, revokeMediaObjectUrls } from '@/media/download/decryptedMedia'
import { EncryptedMedia } from '@/media/players/EncryptedMedia'
import { fileService } from '@/media/testing/fileService'

beforeEach(revokeMediaObjectUrls)
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const show = (url: string) =>
  mount(
    <EncryptedMedia url={url} lazy={false} otherwise={(as) => as}>
      {(src) => <img src={src} alt="" />}
    </EncryptedMedia>,
  )
const shown = () => document.querySelector('img')?.getAttribute('src')
const pageText = () => document.body.textContent

test('a picture whose download another viewer began and left is shown all the same', async () => {
  const service = fileService()
  const links = await Promise.all(['1', '2', '3', '4'].map((text) => service.holds(text)))
  const resume = service.pause()
  const busy = links.slice(0, 3).map((link) => mediaObjectUrl(link))
  const leaving = new AbortController()
  const left = mediaObjectUrl(links[3]!, undefined, { signal: leaving.signal }).catch(() => {})
  const unmount = show(links[3]!)
  leaving.abort()
  await act(async () => {
    await left
    resume()
    await Promise.all(busy)
  })
  await vi.waitFor(() => expect(shown()).toMatch(/^blob:/))
  unmount()
})

test('a server that is down is asked again by itself, then at the press of a button', async () => {
  const service = fileService()
  const link = await service.holds('кот')
  const file = service.answers.get(link.replace('aesgcm:', 'https:').split('#', 1)[0]!)!
  for (const url of service.answers.keys()) service.answers.set(url, () => new Response('', { status: 503 }))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const unmount = show(link)
  for (let asked = 1; asked <= 6; asked++) {
    await act(() => vi.waitFor(() => expect(service.asked).toHaveLength(asked)))
    expect(pageText()).toContain('🔓 Расшифровка…')
    await act(() => vi.advanceTimersByTimeAsync(40_000))
  }
  await act(() => vi.waitFor(() => expect(service.asked).toHaveLength(7)))
  expect(pageText()).toContain('share.test ответил HTTP 503 и файл не отдал.')
  for (const url of service.answers.keys()) service.answers.set(url, file)
  act(() => button('Повторить')!.click())
  await act(() => vi.waitFor(() => expect(service.asked).toHaveLength(8)))
  await vi.waitFor(() => expect(shown()).toMatch(/^blob:/))
  unmount()
})

test.each([
  ['https://share.test/cat.png', true],
  ['file://host/cat.png', false],
  ['\\\\host\\cat.png', false],
])('the plain address %s is shown: %s', (url, direct) => {
  const unmount = show(url)
  expect(shown() === url).toBe(direct)
  unmount()
})

const png = new Uint8Array(40)
png.set([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52])
png.set([0, 0, 0, 9, 0, 0, 0, 9], 16)

test.each([
  ['a picture', 'https://pictures.test/1.png', () => new Response(png), /^blob:/],
  ['a drawing that could take for ever', 'https://pictures.test/2.png', () => new Response('<svg/>'), 'file'],
  ['an address in the own house', 'https://192.168.1.1/3.png', () => new Response(png), 'link'],
  [
    'a host that only the browser may read',
    'https://pictures.test/4.png',
    () => new Response('', { status: 403 }),
    'Показать',
  ],
])('%s behind a plain link', async (_case, url, answer, result) => {
  const service = fileService()
  service.answers.set(url, answer)
  const unmount = mount(
    <EncryptedMedia url={url} lazy={false} picture otherwise={(as) => as}>
      {(src) => <img src={src} alt="" />}
    </EncryptedMedia>,
  )
  await vi.waitFor(() => expect(shown() ?? pageText()).toMatch(result))
  expect(service.asked).toEqual(result === 'link' ? [] : [url])
  if (result === 'Показать') {
    act(() => button('Показать')!.click())
    expect(shown()).toBe(url)
  }
  unmount()
})

test('a picture or film of many megabytes waits for a press', async () => {
  const service = fileService()
  const plain = 'https://pictures.test/6.png'
  const [link, film] = [await service.holds(png), await service.holds('film')]
  for (const url of [plain, link, film].map((each) => each.replace('aesgcm:', 'https:').split('#', 1)[0]!)) {
    const small = service.answers.get(url) ?? (() => new Response(png))
    service.answers.set(url, () => new Response(small().body, { headers: { 'content-length': '30000000' } }))
  }
  const errors = getLocalErrors()
  for (const url of [plain, link, film]) {
    const unmount = mount(
      <EncryptedMedia url={url} lazy={false} picture={url !== film} otherwise={(as) => as}>
        {(src) => <img src={src} alt="" />}
      </EncryptedMedia>,
    )
    await vi.waitFor(() => expect(pageText()).toContain('Показать · 29 МБ'))
    act(() => button('Показать · 29 МБ')!.click())
    await vi.waitFor(() => expect(shown()).toMatch(/^blob:/))
    unmount()
  }
  expect(getLocalErrors()).toBe(errors) // nothing failed
})

test('what a stranger sends is fetched once the user wants to see it, and asks no second time', async () => {
  const service = fileService()
  const link = await service.holds(png)
  const unreadable = 'https://pictures.test/5.png'
  service.answers.set(unreadable, () => new Response('', { status: 403 }))
  const showStranger = (url: string) =>
    mount(
      <EncryptedMedia url={url} lazy={false} picture ask otherwise={(as) => as}>
        {(src) => <img src={src} alt="" />}
      </EncryptedMedia>,
    )
  for (const [url, result] of [
    [link, /^blob:/],
    [unreadable, unreadable],
  ] as const) {
    const asked = service.asked.length
    const unmount = showStranger(url)
    expect(service.asked).toHaveLength(asked)
    act(() => button('Показать')!.click())
    await vi.waitFor(() => expect(shown()).toMatch(result))
    unmount()
  }
  const unmount = showStranger(link) // the row was out of view for a while
  expect(shown()).toMatch(/^blob:/)
  unmount()
})
