import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { fromBase64 } from '@/core/bytes'
import type { SavedFile, SaveFileRequest } from '@/core/platform/bridgeTypes'
import { useSession } from '@/core/session/sessionStore'
import { traceGet } from '@/core/traces/processTraces'
import { attachmentFileName } from '@/media/download/attachmentFileName'
import { revokeMediaObjectUrls } from '@/media/download/decryptedMedia'
import {
  downloadPercent,
  type DownloadProgress,
  startDownloadJob,
  useDownloadJobs,
} from '@/media/download/downloadJobs'
import { isPlausiblePayload } from '@/media/download/payloadCheck'
import { saveAttachment } from '@/media/download/saveAttachment'
import { sanitizeSaveError } from '@/media/download/saveError'
import { fileService } from '@/media/testing/fileService'

let saved: SaveFileRequest[]
let answer: SavedFile

beforeEach(() => {
  saved = []
  answer = { ok: true, path: 'Документы' }
  window.tremzorchat = {
    saveFile(file) {
      saved.push(file)
      return Promise.resolve(answer)
    },
  }
  useSession.getState().reset()
  useSession.getState().setOnline('anna@kavinta.test')
})
afterEach(() => {
  delete window.tremzorchat
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  revokeMediaObjectUrls()
  useSession.getState().reset()
})

const stepsOf = (traceId: string) => traceGet(traceId)!.steps.map(({ text }) => text)

test('an attachment is saved decrypted, under its own name', async () => {
  const link = await fileService().holds('Договор')
  const phases = new Set<string>()
  const result = await saveAttachment(link, {
    fileName: 'договор.txt',
    mime: 'text/plain',
    onProgress: ({ phase }) => phases.add(phase),
  })
  expect(result).toMatchObject({ ok: true, path: 'Документы' })
  expect(saved[0]).toMatchObject({ fileName: 'договор.txt', mime: 'text/plain' })
  expect(new TextDecoder().decode(fromBase64(saved[0]!.dataBase64))).toBe('Договор')
  expect([...phases]).toEqual(['preparing', 'downloading', 'decrypting', 'saving'])
  expect(stepsOf(result.traceId)).toEqual([
    'Начинаю сохранение',
    'Проверяю расшифрованную копию',
    'Читаю локальную копию вложения',
    'Проверяю полученный файл',
    'Передаю файл для сохранения на устройство',
    'Файл сохранён на устройство',
  ])
})

test.each([
  ['an empty file', '', 'a.zip', 'Сервер отдал пустой файл (0 байт). Вложение скорее всего уже удалено.'],
  ['a page in place of a file', '<!DOCTYPE html><p>Ой', 'a.zip', /^Вместо файла пришло что-то другое \(\d+ байт\)/],
])('%s is not saved', async (_case, content, fileName, error) => {
  const service = fileService()
  service.answers.set('https://share.test/f', () => new Response(content))
  expect(await saveAttachment('https://share.test/f', { fileName })).toMatchObject({
    ok: false,
    error: typeof error === 'string' ? error : expect.stringMatching(error),
  })
  expect(saved).toEqual([])
})

test('whoever closes the dialog is not bothered', async () => {
  const link = await fileService().holds('тайна')
  answer = { ok: false, error: 'canceled' }
  const result = await saveAttachment(link)
  expect(result).toEqual({ ok: false, canceled: true, traceId: result.traceId })
  expect(stepsOf(result.traceId).at(-1)).toBe('Сохранение отменено пользователем')
})

test('nothing of an account is saved for the next one', async () => {
  const service = fileService()
  const link = await service.holds('тайна')
  const resume = service.pause()
  const job = startDownloadJob('key', 'план.txt')!
  expect(startDownloadJob('key', 'план.txt')).toBeUndefined()
  const save = saveAttachment(link, { onProgress: job.update })
  await vi.waitUntil(() => service.asked.length)
  useSession.getState().setOnline('boris@kavinta.test')
  forgetAccountValues()
  expect(useDownloadJobs.getState().jobs.size).toBe(0)
  useSession.getState().reset()
  useSession.getState().setOnline('anna@kavinta.test')
  resume()
  expect(await save).toMatchObject({ ok: false, canceled: true })
  expect([saved, job.finish()]).toEqual([[], false])
})

const bytes = (text: string) => new TextEncoder().encode(text)

test.each([
  [bytes('<!DOCTYPE svg PUBLIC>'), 'a.png', 'image/png', true],
  [bytes('<!DOCTYPE html>'), 'a.png', 'image/png', false],
  [bytes('<html><p>Ошибка'), 'a.bin', '', false],
  [bytes(' <!doctype html>'), 'a.HTML', '', true],
  [bytes('короткое'), '', '', true],
  [bytes(''), '', '', false],
])('case %# of what may be a file', (content, name, mime, plausible) => {
  expect(isPlausiblePayload(content, name, mime)).toBe(plausible)
})

test.each([
  ['aesgcm://x.test/a/%D0%BA%D0%BE%D1%82.png#00', ' ', 'image/png', 'кот.png'],
  ['https://x.test/a/%E0.png', undefined, 'image/png', /^tremzor-\d+\.png$/],
  ['https://x.test/a', undefined, 'audio/ogg', /^tremzor-\d+\.webm$/],
  ['blob:x', undefined, undefined, /^tremzor-\d+\.bin$/],
  ['https://x.test/a.png', 'отпуск', undefined, 'отпуск'],
])('%s named %s is saved as', (url, given, mime, name) => {
  expect(attachmentFileName(url, given, mime)).toMatch(name)
})

test.each([
  [{ phase: 'downloading', received: 999, total: 1000 }, 99],
  [{ phase: 'downloading', received: 11, total: 10 }, undefined],
  [{ phase: 'downloading', received: 0, total: 0 }, undefined],
  [{ phase: 'saving' }, undefined],
] satisfies [DownloadProgress, number | undefined][])('the percentage of %o', (progress, percent) => {
  expect(downloadPercent(progress)).toBe(percent)
})

test.each([
  ["EACCES: permission denied, open '/home/анна/Мои файлы/план.txt'", "EACCES: permission denied, open '[путь скрыт]'"],
  ['Нет места: C:\\Users\\Анна\\x.txt', 'Нет места: [путь скрыт]'],
  ['план.txt занят', '[имя файла скрыто] занят'],
  ['data:text/plain,тайна не читается', '[локальные данные скрыты] не читается'],
  ['x'.repeat(700), 'x'.repeat(600)],
])('%s tells nothing of the device', (error, text) => {
  expect(sanitizeSaveError(new Error(error), 'план.txt')).toBe(text)
})

test('a name that the sender made a path of reaches the shell as a name', async () => {
  await saveAttachment(await fileService().holds('Содержимое файла'), { fileName: '..\\..\\Startup\\CON.bat' })
  expect(saved).toMatchObject([{ fileName: '_CON.bat' }])
})
