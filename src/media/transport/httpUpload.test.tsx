import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { uploadViaHttpSlot } from '@/media/transport/httpUpload'
import { cachedUploadLimit } from '@/media/transport/uploadLimit'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

/** The announced limit, and what the service answers when it is asked for a slot. */
let limit: string
let slot: () => Element
let requests: Element[]
/** What the PUT ends with, and its headers. */
let status: number
let headers: Record<string, string>

class FakeRequest {
  upload = { onprogress: (_progress: Pick<ProgressEvent, 'lengthComputable' | 'loaded' | 'total'>) => {} }
  status = 0
  onload = () => {}
  open() {}
  abort() {}
  setRequestHeader(name: string, value: string) {
    headers[name] = value
  }
  send() {
    this.status = status
    queueMicrotask(() => this.onload())
  }
}

const put = () => xml('put', { url: 'https://share.test/1' }, xml('header', { name: 'Authorization' }, 'Bearer 1'))
const refusal = (...reasons: Element[]) => {
  throw Object.assign(new Error('refused'), { element: xml('error', {}, ...reasons) })
}

beforeEach(() => {
  forgetAccountValues()
  limit = '10485760'
  slot = () => xml('slot', { xmlns: NS.HTTP_UPLOAD }, put(), xml('get', { url: 'https://share.test/1' }))
  status = 201
  requests = []
  headers = {}
  vi.stubGlobal('XMLHttpRequest', FakeRequest)
  const request = (iq: Element) => {
    requests.push(iq)
    if (iq.getChild('request')) return Promise.resolve().then(() => xml('iq', {}, slot()))
    const field = xml('field', { var: 'max-file-size' }, xml('value', {}, limit))
    return Promise.resolve(xml('iq', {}, xml('query', {}, xml('x', { xmlns: NS.DATA_FORMS }, field))))
  }
  setXmpp({ iqCaller: { request }, on() {}, removeListener() {} } as unknown as XmppClient)
})
afterEach(() => {
  setXmpp(null)
  vi.unstubAllGlobals()
})

const upload = (size = 3) => uploadViaHttpSlot({ size } as Blob, 'x.bin')

test('a slot is asked for and filled, with the headers it came with', async () => {
  expect(await upload()).toEqual({ getUrl: 'https://share.test/1', putUrl: 'https://share.test/1' })
  expect(requests[1]!.getChild('request')!.attrs).toMatchObject({ filename: 'x.bin', size: '3' })
  expect(headers).toEqual({ 'content-type': 'application/octet-stream', authorization: 'Bearer 1' })
  await upload()
  expect(requests).toHaveLength(3) // the limit was asked for once
})

test('a file over the announced limit is refused before anything is asked', async () => {
  await expect(upload(10_485_761)).rejects.toMatchObject({
    message: 'Файл 10 МБ, а сервер принимает до 10 МБ. Отправьте напрямую без серверов (P2P).',
    tooLarge: true,
    permanent: true,
    maxBytes: 10_485_760,
  })
  expect(requests).toHaveLength(1)
  expect(cachedUploadLimit()).toBe(10_485_760)
})

const tooLarge = (max: string) => xml('file-too-large', { xmlns: NS.HTTP_UPLOAD }, xml('max-file-size', {}, max))

test.each([
  ['its own limit', () => refusal(xml('not-acceptable'), tooLarge('5242880')), /до 5 МБ/, { maxBytes: 5_242_880 }],
  ['no limit', () => refusal(xml('not-acceptable'), tooLarge('')), /слишком большим/, { tooLarge: true }],
  ['its own words', () => refusal(xml('not-acceptable'), xml('text', {}, 'Квота')), 'Квота', { permanent: true }],
  ['a ban', () => refusal(xml('forbidden')), 'Загрузка файлов запрещена сервером.', { permanent: true }],
  ['half a slot', () => xml('slot', {}, put()), 'Сервер не принял файл. Попробуйте ещё раз.', {}],
])('a service that answers with %s', async (_case, answer, message, facts) => {
  slot = answer
  const failure = await upload().catch((error: unknown) => error)
  expect(failure).toMatchObject(facts)
  expect((failure as Error).message).toMatch(message)
})

test.each([
  [503, 'Сервер ответил 503 на загрузку файла.', { permanent: false }],
  [403, 'Сервер ответил 403 на загрузку файла.', { permanent: true, tooLarge: false }],
  [413, /слишком большой \(413\)/, { permanent: true, tooLarge: true }],
])('a file that is answered with %i', async (code, message, facts) => {
  status = code
  const failure = await upload().catch((error: unknown) => error)
  expect(failure).toMatchObject(facts)
  expect((failure as Error).message).toMatch(message)
})

test('an upload lasts as long as its bytes go, and ends when they stop', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const film: FakeRequest[] = []
  vi.stubGlobal(
    'XMLHttpRequest',
    class extends FakeRequest {
      override send = () => film.push(this)
    },
  )
  const ended = vi.fn()
  upload().catch(ended)
  for (let minute = 0; minute < 120; minute++) {
    await vi.advanceTimersByTimeAsync(60_000)
    film[0]!.upload.onprogress({ lengthComputable: true, loaded: minute, total: 1000 })
  }
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(180_000)
  expect(ended).toHaveBeenCalledWith(expect.objectContaining({ message: expect.stringContaining('таймаут сети') }))
})

test('while the service is away nobody asks it for places, which count against the day’s share', async () => {
  const service = vi.fn(() => Promise.reject<Response>(new TypeError('Failed to fetch')))
  vi.stubGlobal('fetch', service)
  const places = () => requests.filter((iq) => iq.getChild('request')).length
  status = 502
  for (let tries = 0; tries < 5; tries++) await expect(upload()).rejects.toThrow()
  expect(places()).toBe(1)
  status = 201
  service.mockResolvedValue(new Response(null, { status: 403 }))
  await upload()
  await upload()
  expect([places(), service.mock.calls.length]).toEqual([3, 5])
})
