import { afterEach, expect, test, vi } from 'vitest'
import { webSaveFile } from '@/core/platform/webSaveFile'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const file = { fileName: 'a/b.txt', dataBase64: btoa('text') }

test('the file goes where the user picks', async () => {
  const written: Blob[] = []
  const writer = { write: (blob: Blob) => Promise.resolve(written.push(blob)), close: () => Promise.resolve() }
  const picker = vi.fn(() => Promise.resolve({ name: 'c.txt', createWritable: () => Promise.resolve(writer) }))
  vi.stubGlobal('showSaveFilePicker', picker)
  expect(await webSaveFile(file)).toEqual({ ok: true, path: 'c.txt', bytes: 4 })
  expect(picker).toHaveBeenCalledWith({ suggestedName: 'b.txt' })
  expect(await written[0]?.text()).toBe('text')

  picker.mockRejectedValueOnce(new DOMException('closed', 'AbortError'))
  expect(await webSaveFile(file)).toEqual({ ok: false, error: 'canceled' })
})

test('without a working picker the browser downloads it', async () => {
  vi.stubGlobal('showSaveFilePicker', () => Promise.reject(new DOMException('not here', 'SecurityError')))
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  expect(await webSaveFile(file)).toEqual({ ok: true, path: 'b.txt', bytes: 4, browserHandoff: true })
  expect(click).toHaveBeenCalledOnce()
  expect(await webSaveFile({ ...file, dataBase64: '*' })).toMatchObject({ ok: false })
})
