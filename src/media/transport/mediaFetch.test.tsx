import { afterEach, expect, test, vi } from 'vitest'
import type { FetchResult } from '@/core/platform/bridgeTypes'
import {
  classifyMediaError,
  type MediaFetchDetail,
  MediaFetchError,
  MediaKeyError,
  mediaRetryDelay,
} from '@/media/transport/mediaErrors'
import { directMediaFetch, fetchMediaBytes } from '@/media/transport/mediaFetch'

const url = 'https://share.test/secret.bin?token=1'

afterEach(() => {
  vi.unstubAllGlobals()
  delete window.tremzorchat
})

/** Runs as in the Windows shell, whose fetch answers this. */
const shellAnswers = (answer: FetchResult) => {
  window.tremzorchat = { platform: 'win32', netFetch: () => Promise.resolve(answer) }
}

const stubFetch = (answer: () => Response) => {
  const asked = vi.fn((_url: string) => Promise.resolve(answer()))
  vi.stubGlobal('fetch', asked)
  return asked
}

test('what the shell cannot reach, the page tries itself', async () => {
  shellAnswers({ ok: false, error: 'net::ERR_CONNECTION_RESET' })
  stubFetch(() => new Response('тайна'))
  const steps: string[] = []
  const result = await fetchMediaBytes(url, (_kind, text) => steps.push(text))
  expect([new TextDecoder().decode(result.buf), result.via]).toEqual(['тайна', 'fetch'])
  expect(steps).toEqual([
    'Пробую через мост приложения',
    'Мост не отдал файл',
    'Пробую напрямую из браузера',
    'Файл получен',
  ])
})

test('a file that the shell was refused is not asked for again, and its address is told to nobody', async () => {
  shellAnswers({ ok: false, status: 404, error: 'Not found' })
  const asked = stubFetch(() => new Response())
  const failure = await fetchMediaBytes(url).catch((error: unknown) => error as MediaFetchError)
  expect(failure).toBeInstanceOf(MediaFetchError)
  expect(failure).toMatchObject({
    message: 'Сервер share.test не нашёл файл (HTTP 404). Возможно, он удалён или срок хранения закончился.',
    detail: { url: 'https://share.test', bridgeStatus: 404 },
  })
  expect(asked).not.toHaveBeenCalled()
})

test('a shell that sends nothing but an empty file sends an empty file', async () => {
  shellAnswers({ ok: true, status: 200, base64: '' })
  expect(await fetchMediaBytes(url)).toMatchObject({ buf: new Uint8Array(), via: 'bridge' })
})

test.each([
  ['to a private address', 'http://10.0.0.1/x', 'URL not allowed', 1],
  ['without an end', '/next', 'слишком много перенаправлений', 6],
])('a redirect %s is given up', async (_case, location, error, requests) => {
  const asked = stubFetch(() => new Response(null, { status: 302, headers: { location } }))
  expect(await directMediaFetch(url)).toEqual({ status: 302, error })
  expect(asked).toHaveBeenCalledTimes(requests)
})

const failed = (fields: Partial<MediaFetchDetail>) =>
  new MediaFetchError({ url: '', host: 'a.test', scheme: '', origin: '', shell: 'web', hasBridge: false, ...fields })

test.each([
  [failed({ fetchStatus: 503, fetchError: 'HTTP 503' }), 'network', 'a.test ответил HTTP 503 и файл не отдал.'],
  [failed({ fetchStatus: 429 }), 'network', /HTTP 429/],
  [failed({ fetchStatus: 403 }), 'other', 'a.test отказал в доступе к файлу (HTTP 403).'],
  [failed({ fetchStatus: 418 }), 'other', /HTTP 418/],
  [failed({ fetchError: 'URL not allowed' }), 'other', 'Адрес вложения или его перенаправление не разрешены.'],
  [failed({ fetchError: 'response too large' }), 'other', 'Размер вложения превышает допустимый для загрузки.'],
  [failed({ fetchError: 'Request timeout' }), 'network', /^Не дождались файла с a\.test/],
  [failed({ fetchError: 'Network request failed (network or CORS)' }), 'network', /^Не удалось получить файл с a/],
  [failed({ bridgeError: 'x', fetchError: 'y' }), 'network', 'Не удалось скачать с a.test: x / y'],
  [failed({ fetchError: 'Error: transport unavailable' }), 'network', 'Не удалось получить файл с a.test.'],
  [new MediaKeyError(), 'key', /^Ключ вложения/],
  [new DOMException('', 'OperationError'), 'key', ''],
  [new DOMException('failed to fetch', 'AbortError'), 'other', ''],
  [new Error('Файл не скачался за 240 с.'), 'network', ''],
  [new Error('Что-то ещё'), 'other', ''],
])('%s', (error, kind, message) => {
  expect(classifyMediaError(error)).toBe(kind)
  expect(error.message).toMatch(message)
  expect(mediaRetryDelay(error, 0) !== undefined).toBe(kind === 'network')
})

test('automatic tries come at growing distances, six times', () => {
  const delays = Array.from({ length: 7 }, (_, made) => mediaRetryDelay(failed({}), made))
  const wanted = [1000, 2000, 4000, 8000, 16_000, 30_000]
  for (const [made, delay] of wanted.entries()) {
    expect(delays[made]).toBeGreaterThanOrEqual(delay * 0.7)
    expect(delays[made]).toBeLessThanOrEqual(delay * 1.3)
  }
  expect(delays[6]).toBeUndefined()
})
