import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { traceGet } from '@/core/traces/processTraces'
import { fetchAttachmentAsFile } from '@/media/download/attachmentBytes'
import { hasMediaObjectUrl, mediaObjectUrl, noteShown, revokeMediaObjectUrls } from '@/media/download/decryptedMedia'
import { mediaTraceId } from '@/media/download/downloadAndDecrypt'
import { fileService } from '@/media/testing/fileService'

beforeEach(revokeMediaObjectUrls)
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const stepsOf = (link: string) => traceGet(mediaTraceId(link))!.steps.map(({ text }) => text)

test('viewers of one link share a download, its progress and its address', async () => {
  const service = fileService()
  const answer = service.pause()
  const link = await service.holds('тайна')
  const first = mediaObjectUrl(link, 'text/plain')
  await vi.waitUntil(() => service.asked.length)
  const onProgress = vi.fn()
  const onDecrypt = vi.fn()
  const second = mediaObjectUrl(link, undefined, { onProgress, onDecrypt })
  await vi.waitFor(() => expect(onProgress).toHaveBeenLastCalledWith(0, null))
  answer()
  expect(await second).toBe(await first)
  const copy = service.local.get(await first)!
  expect([await copy.text(), copy.type]).toEqual(['тайна', 'text/plain'])
  expect(onDecrypt).toHaveBeenCalledOnce()
  expect(await mediaObjectUrl(link)).toBe(await first)
  expect(service.asked).toHaveLength(1)
  expect(traceGet(mediaTraceId(link))).toMatchObject({ ok: true })
})

test('three downloads run at a time; what is on screen goes before what waits longer', async () => {
  const service = fileService()
  const answer = service.pause()
  const links: string[] = []
  for (const text of ['1', '2', '3', '4', '5', '6']) links.push(await service.holds(text)) // numbered as they come
  const running = links.slice(0, 3).map((link) => mediaObjectUrl(link))
  const [fourth, fifth, sixth] = links.slice(3)
  const later = mediaObjectUrl(fourth!)
  const leaving = new AbortController()
  const left = mediaObjectUrl(fifth!, undefined, { signal: leaving.signal })
  const onScreen = mediaObjectUrl(sixth!, undefined, { priority: true })
  await vi.waitUntil(() => service.asked.length === 3)
  leaving.abort()
  await expect(left).rejects.toMatchObject({ name: 'AbortError', message: 'Загрузка отменена' })
  answer()
  await Promise.all([...running, later, onScreen])
  expect(service.asked.slice(3).map((url) => /\d+/.exec(url)![0])).toEqual(['6', '4'])
  expect(stepsOf(sixth!)).toContain('Место в очереди получено')
  expect(stepsOf(fifth!).at(-1)).toBe('Отменено')
})

test('a photo that its chat waited for is forwarded although the user leaves that chat', async () => {
  const service = fileService()
  const answer = service.pause()
  const before = ['1', '2', '3'].map(async (text) => mediaObjectUrl(await service.holds(text)))
  await vi.waitUntil(() => service.asked.length === 3)
  const link = await service.holds('фото')
  const leaving = new AbortController()
  const shown = mediaObjectUrl(link, undefined, { signal: leaving.signal })
  const forwarded = fetchAttachmentAsFile(link, { fileName: 'a.txt' })
  leaving.abort()
  await expect(shown).rejects.toMatchObject({ name: 'AbortError' })
  answer()
  expect(await (await forwarded).text()).toBe('фото')
  await Promise.all(before)
})

test('what nobody looks at any more makes room after a while, and comes again when it is asked for', async () => {
  const service = fileService()
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  const now = vi.spyOn(performance, 'now')
  const links = await Promise.all(['1', '2', '3', '4', '5'].map((text) => service.holds(text)))
  vi.spyOn(Blob.prototype, 'size', 'get').mockReturnValue(200 * 1024 * 1024)
  const [shown, left, ...later] = links
  await mediaObjectUrl(shown!)
  const stopShowing = noteShown(shown!)
  await mediaObjectUrl(left!)
  await mediaObjectUrl(later[0]!)
  expect(revoked).not.toHaveBeenCalled() // too soon
  now.mockReturnValue(performance.now() + 3_600_000)
  await mediaObjectUrl(later[1]!)
  expect(links.map(hasMediaObjectUrl)).toEqual([true, false, false, true, false])
  stopShowing()
  now.mockReturnValue(performance.now() + 3_600_000)
  await mediaObjectUrl(left!)
  expect(links.map(hasMediaObjectUrl)).toEqual([true, true, false, false, false])
})

test('another account finds nothing, and a running download ends', async () => {
  const service = fileService()
  const answer = service.pause()
  const link = await service.holds('тайна')
  const before = mediaObjectUrl(link)
  await vi.waitUntil(() => service.asked.length)
  revokeMediaObjectUrls()
  answer()
  await expect(before).rejects.toMatchObject({ name: 'AbortError' })
  expect(hasMediaObjectUrl(link)).toBe(false)
  await mediaObjectUrl(link)
  expect(service.asked).toHaveLength(2)
})

test('a wrong key, a missing one and a missing file are told apart', async () => {
  const service = fileService()
  const link = await service.holds('тайна')
  const wrong = `${link.slice(0, -64)}${'0'.repeat(64)}`
  await expect(mediaObjectUrl(wrong)).rejects.toThrow('Ключ вложения не подходит.')
  expect(stepsOf(wrong).at(-1)).toBe('Не получилось')
  await expect(mediaObjectUrl(link.split('#', 1)[0]!)).rejects.toThrow('В ссылке нет ключа, файл открыть нельзя.')
  service.answers.clear()
  await expect(mediaObjectUrl(link)).rejects.toThrow('Сервер share.test не нашёл файл (HTTP 404).')
})
