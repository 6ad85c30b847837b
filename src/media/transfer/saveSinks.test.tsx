import { afterEach, expect, test, vi } from 'vitest'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import { openSaveSink } from '@/media/transfer/openSaveSink'

afterEach(() => {
  delete window.tremzorchat
  delete window.tremzorNative
  vi.restoreAllMocks()
})

const request = { fileName: '../a.txt', mime: 'text/plain', size: 3 }
const bytes = new Uint8Array([1, 2, 3])

/** A desktop shell that takes whatever it gets for a whole file. */
function desktopShell(opened: Awaited<ReturnType<NonNullable<PlatformBridge['p2pFileOpen']>>>) {
  const bridge = {
    p2pFileOpen: vi.fn(async () => opened),
    p2pFileWrite: vi.fn(async () => ({ ok: true })),
    p2pFileFinish: vi.fn(async () => ({ ok: true, path: '/saved/a.txt' })),
    p2pFileAbort: vi.fn(async () => {}),
  }
  window.tremzorchat = bridge
  return bridge
}

async function openSink() {
  const opened = await openSaveSink(request)
  if (!opened.ok) throw new Error(opened.error)
  return opened.sink
}

test('the desktop shell writes the file where the user wants it', async () => {
  const shell = desktopShell({ ok: true, streamId: 's1' })
  const sink = await openSink()
  await sink.write(bytes)
  expect(await sink.finish(3)).toEqual({ pathLabel: '/saved/a.txt', bytes: 3 })
  expect(shell.p2pFileOpen).toHaveBeenCalledWith({ fileName: 'a.txt', size: 3 })
  expect(shell.p2pFileWrite).toHaveBeenCalledWith('s1', bytes)
})

test('a file of which a part is missing is never reported as saved', async () => {
  const shell = desktopShell({ ok: true, streamId: 's1' })
  const sink = await openSink()
  await sink.write(bytes)
  await expect(sink.finish(4)).rejects.toThrow('Получено 3 из 4 байт – файл неполный')
  expect(shell.p2pFileFinish).not.toHaveBeenCalled()
  expect(shell.p2pFileAbort).toHaveBeenCalledWith('s1')
})

test('a closed save dialog is no failure', async () => {
  desktopShell({ ok: false, canceled: true })
  expect(await openSaveSink(request)).toMatchObject({ ok: false, canceled: true, error: undefined })
})

test('Android gets the bytes as text, and its reasons reach the user', async () => {
  const stream = {
    open: async () => ({ ok: true, streamId: 's1' }),
    write: vi.fn(async () => ({ ok: false })),
    abort: async () => {},
  }
  window.tremzorNative = { platform: 'android', plugins: { P2pFileStream: stream } }
  const sink = await openSink()
  expect(sink.pathLabel).toBe('Загрузки/TremzorChat/a.txt')
  await expect(sink.write(bytes)).rejects.toThrow('Ошибка записи на телефон')
  expect(stream.write).toHaveBeenCalledWith({ streamId: 's1', chunkBase64: 'AQID' })
})

test('a page without any storage takes files of up to 512 MiB', async () => {
  const limit = 512 * 1024 ** 2
  expect(await openSaveSink({ ...request, size: limit })).toMatchObject({ ok: true })
  expect(await openSaveSink({ ...request, size: limit + 1 })).toMatchObject({ ok: false, error: /> 512 МБ/ })
})
