import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { MAX_FETCH_BYTES } from '@/core/net/fetchPolicy'
import { fetchErrorText } from '@/core/net/fetchErrorText'
import type { NativeHttpResponse } from '@/core/net/nativeFetch'
import { platformNetFetch } from '@/core/net/platformFetch'
import { readBodyLimited } from '@/core/net/readBody'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'

const url = 'https://share.test/file'

function pageAnswers(response: Response, finalUrl = url) {
  Object.defineProperties(response, { url: { value: finalUrl }, redirected: { value: finalUrl !== url } })
  vi.stubGlobal('fetch', () => Promise.resolve(response))
}

/** Runs as the Android app, whose HTTP client gives these answers in turn. */
function nativeAnswers(...answers: NativeHttpResponse[]) {
  const request = vi.fn((_options: { url: string }) => Promise.resolve(answers.shift()))
  vi.stubGlobal('window', { tremzorNative: { platform: 'android', plugins: { Http: { request } } } })
  return request
}

afterEach(() => {
  vi.unstubAllGlobals()
})

test('a page fetch answers by the asked type', async () => {
  pageAnswers(new Response(new Uint8Array([0, 255, 1]), { headers: { 'content-type': 'image/png' } }))
  const file = await platformNetFetch({ url: ` ${url} `, responseType: 'arrayBuffer' })
  expect(file).toEqual({ ok: true, status: 200, contentType: 'image/png', bytes: new Uint8Array([0, 255, 1]) })
  pageAnswers(Response.json({ ok: 1 }))
  expect(await platformNetFetch({ url })).toMatchObject({ ok: true, json: { ok: 1 } })
  pageAnswers(Response.json({ why: 'x'.repeat(500) }, { status: 404 }))
  const failed = await platformNetFetch({ url, responseType: 'text' })
  expect(failed).toMatchObject({ ok: false, status: 404, json: { why: expect.any(String) } })
  expect([failed.error?.length, failed.text?.length]).toEqual(['HTTP 404: '.length + 180, 400])
})

test('a page fetch that was led to a private address is refused', async () => {
  pageAnswers(new Response('secret'), 'http://127.0.0.1/')
  expect(await platformNetFetch({ url, responseType: 'text' })).toMatchObject({ ok: false, error: 'URL not allowed' })
})

test.each([
  ['Failed to fetch', url, 'Браузер не пустил запрос к share.test: Failed to fetch. Это CORS либо обрыв сети.'],
  ['Failed to fetch', 'https://telegram-api.test/x', expect.stringMatching(/^Telegram API недоступен/)],
  ['signal timed out', url, 'signal timed out'],
])('%s at %s is explained', async (message, address, error) => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError(message)))
  expect(await platformNetFetch({ url: address })).toEqual({ ok: false, error })
})

test('a body over the cap is never held whole', async () => {
  const chunk = new Uint8Array(1024 * 1024)
  let sent = 0
  const cancelled = vi.fn()
  const body = new ReadableStream<Uint8Array>({
    pull: (stream) => stream.enqueue(sent++ < MAX_FETCH_BYTES / chunk.length ? chunk : chunk.subarray(0, 1)),
    cancel: cancelled,
  })
  const reports: [number, number | null][] = []
  const response = new Response(body, { headers: { 'content-length': '2000000' } })
  expect(await readBodyLimited(response, (...report) => reports.push(report))).toBeNull()
  expect(cancelled).toHaveBeenCalledOnce()
  expect(reports.slice(0, 2)).toEqual([
    [0, 2_000_000],
    [chunk.length, 2_000_000],
  ])
  expect(reports.slice(2).every(([received, total]) => received > 2_000_000 === (total === null))).toBe(true)
})

test('a slow file has all the time it needs, a line that went silent three minutes', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const piecesEveryTwoMinutes =
    (count: number) =>
    (_url: string, { signal }: RequestInit) => {
      let sent = 0
      const body = new ReadableStream<Uint8Array>({
        start: (stream) => signal?.addEventListener('abort', () => stream.error(signal.reason)),
        pull: (stream) =>
          new Promise((resolve) => {
            if (sent++ < count) setTimeout(() => resolve(stream.enqueue(new Uint8Array(1))), 120_000)
          }),
      })
      return Promise.resolve(new Response(body))
    }
  vi.stubGlobal('fetch', piecesEveryTwoMinutes(9))
  const settled = vi.fn()
  void platformNetFetch({ url, responseType: 'arrayBuffer' }).then(settled)
  await vi.advanceTimersByTimeAsync(9 * 120_000 + 170_000)
  expect(settled).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(settled).toHaveBeenCalledWith({ ok: false, error: 'signal timed out' })
})

test('the Android app follows five redirects and checks each', async () => {
  const hop = (Location: string) => ({ status: 302, headers: { Location } })
  const hops = ['/1', '/2', '/3', '/4', '/5'].map(hop)
  const request = nativeAnswers(...hops, { status: 200, headers: { 'content-type': 'a/b' }, data: 'AP8B' })
  const file = await platformNetFetch({ url, responseType: 'arrayBuffer' })
  expect(file).toEqual({ ok: true, status: 200, contentType: 'a/b', base64: 'AP8B' })
  expect(request.mock.lastCall?.[0].url).toBe('https://share.test/5')
  nativeAnswers(...hops, hop('/6'))
  expect((await platformNetFetch({ url })).error).toBe('слишком много перенаправлений')
  nativeAnswers(hop('http://127.0.0.1/'))
  expect(await platformNetFetch({ url })).toEqual({ ok: false, status: 302, error: 'URL not allowed' })
  nativeAnswers({ status: 200, data: '' })
  expect((await platformNetFetch({ url, responseType: 'arrayBuffer' })).error).toBe('пустой файл')
})

test('the Android app tells how large a file is before it brings it', async () => {
  const head = { status: 200, headers: { 'content-length': '300000000' } }
  const request = nativeAnswers(head, { status: 200, data: 'AP8B' }, head)
  const onProgress = vi.fn()
  const asked = { url, responseType: 'arrayBuffer' } as const
  expect(await platformNetFetch(asked, onProgress)).toMatchObject({ ok: true })
  expect(onProgress.mock.calls).toContainEqual([0, 300_000_000])
  const tooLarge = () => {
    throw new Error('too large')
  }
  expect(await platformNetFetch(asked, tooLarge)).toMatchObject({ ok: false })
  expect(request).toHaveBeenCalledTimes(3)
})

test('the desktop shell fetches itself, and its failure is an answer too', async () => {
  const netFetch = vi.fn<NonNullable<PlatformBridge['netFetch']>>(() => Promise.reject(new Error('pipe closed')))
  vi.stubGlobal('window', { tremzorchat: { platform: 'linux', netFetch } })
  expect(await platformNetFetch({ url })).toEqual({ ok: false, error: 'pipe closed' })
  expect(await platformNetFetch({ url: 'http://10.0.0.1/' })).toEqual({ ok: false, error: 'URL not allowed' })
  expect(await platformNetFetch({ url: ' ' })).toEqual({ ok: false, error: 'пустой URL' })
  expect(netFetch).toHaveBeenCalledOnce()
})

test.each([
  [new Error('net::ERR_NAME_NOT_RESOLVED at https://x'), 'Network error ERR_NAME_NOT_RESOLVED'],
  ['Превышено время ожидания', 'Request timeout'],
  [new TypeError('Failed to fetch'), 'Network request failed (network or CORS)'],
  [new Error('bad SSL handshake'), 'TLS connection failed'],
  [new RangeError('odd'), 'RangeError: transport unavailable'],
  [{}, 'Error: transport unavailable'],
])('%s is told as %s', (error, text) => {
  expect(fetchErrorText(error)).toBe(text)
})
