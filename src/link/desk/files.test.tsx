import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { toastRoot } from '@/core/notify/toast'
import type { SaveFileRequest } from '@/core/platform/bridgeTypes'
import { getDeskState } from '@/link/desk/deskState'
import { setDeskLink } from '@/link/desk/deskLink'
import { sendLinkFile } from '@/link/desk/sendFile'
import { handleDeskMessage } from '@/link/desk/takeDeskMessage'
import { stopDeskTransport } from '@/link/desk/transport'
import { openDesk } from '@/link/testing/openDesk'

let saved: SaveFileRequest[]

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  saved = []
  window.tremzorchat = {
    platform: 'win32',
    async saveFile(file) {
      saved.push(file)
      return { ok: true }
    },
  }
})

afterEach(() => {
  delete window.tremzorchat
  vi.useRealTimers()
})

const bytes = (size: number) => Uint8Array.from({ length: size }, (_, at) => at % 251)

test('a file arrives whole, and counts as sent only when its last byte had time to arrive', async () => {
  const { channel } = openDesk('watch')
  const content = bytes(9001)
  channel.bufferedAmount = 100 // the network is slow
  const sending = sendLinkFile(new File([content], 'a/../b\\c.txt'))
  await vi.waitFor(() => expect(channel.sent.at(-1)).toMatchObject({ t: 'file-end', n: 2 }))
  await vi.advanceTimersByTimeAsync(5000)
  expect(getDeskState().fileNote).not.toBe('Файл отправлен.')
  channel.bufferedAmount = 0
  channel.dispatchEvent(new Event('bufferedamountlow'))
  await vi.advanceTimersByTimeAsync(1000)
  expect([await sending, getDeskState().fileNote]).toEqual([null, 'Файл отправлен.'])

  const { link } = openDesk('host')
  for (const message of channel.sent) await handleDeskMessage(message, link)
  expect(saved).toEqual([{ dataBase64: toBase64(content), fileName: 'a_.._b_c.txt' }])
  expect(getDeskState().fileNote).toBe('Файл сохранён.')
})

test('a file that the end of the session cuts off is no sent one', async () => {
  const { channel } = openDesk('watch')
  channel.bufferedAmount = 100
  const sending = sendLinkFile(new File(['a'], 'a.txt'))
  await vi.waitFor(() => expect(channel.sent.at(-1)).toMatchObject({ t: 'file-end' }))
  channel.close()
  await vi.advanceTimersByTimeAsync(1000)
  expect(await sending).toBe('Сеанс завершён, «a.txt» не отправлен')

  const { link } = openDesk('host')
  await handleDeskMessage({ t: 'file', id: 'abc123', name: 'b.txt', size: 2 }, link)
  stopDeskTransport()
  expect(toastRoot().textContent).toContain('не пришло: «b.txt»')
})

test('what can’t be sent says why', async () => {
  const file = new File(['a'], 'a.txt')
  openDesk('watch', { mode: 'control' })
  expect(await sendLinkFile(file)).toBe('Файлы недоступны в доверенном сеансе')
  openDesk('files')
  expect(await sendLinkFile(new File([], 'a.txt'))).toBe('Файл пустой или больше 100 МБ')
  setDeskLink(undefined)
  expect(await sendLinkFile(file)).toBe('Канал ещё не открыт')
})

test('a damaged file is never saved', async () => {
  const id = 'abc123'
  const piece = (i: number, size: number) => ({ t: 'chunk' as const, id, i, b64: toBase64(bytes(size)) })
  const incomplete = 'Файл пришёл не целиком.'
  const broken = 'Файл пришёл битым.'
  const cases = [
    [[piece(0, 9000)], 2, incomplete],
    [[piece(0, 9000), piece(1, 1)], 1, incomplete],
    [[piece(0, 9000), piece(0, 9000)], 2, incomplete],
    [[piece(0, 9000), piece(1, 1), piece(2, 1)], 2, incomplete],
    [[piece(0, 9000), piece(2, 1)], 2, broken],
    [[piece(0, 9000), piece(1, 2)], 2, broken],
    [[piece(0, 9000), { ...piece(1, 1), b64: '=A' }], 2, broken],
  ] as const
  const { link } = openDesk('host')
  for (const [pieces, n, note] of cases) {
    await handleDeskMessage({ t: 'file', id, name: 'a.txt', size: 9001 }, link)
    for (const one of pieces) await handleDeskMessage(one, link)
    await handleDeskMessage({ t: 'file-end', id, n }, link)
    expect(getDeskState().fileNote).toBe(note)
  }
  expect(saved).toEqual([])
})
