import { expect, test } from 'vitest'
import { formatFileBytes, formatTransferSpeed, transferProgressText } from '@/media/transfer/transferFormats'
import type { P2pTransfer } from '@/media/transfer/transferStore'

test.each([
  [0, '0 Б'],
  [-1, '0 Б'],
  [NaN, '0 Б'],
  [1023, '1023 Б'],
  [1536, '2 КБ'],
  [1_572_864, '1.5 МБ'],
  [21_474_836_480, '20.00 ГБ'],
])('%d bytes read "%s"', (bytes, text) => {
  expect(formatFileBytes(bytes)).toBe(text)
})

const half = { direction: 'out', status: 'transferring', size: 4_194_304, transferred: 2_097_152 } as P2pTransfer
test.each<[Partial<P2pTransfer>, string]>([
  [{ speedBps: 0, route: 'unknown' }, 'Отправляем напрямую… · 50% (2.0 МБ из 4.0 МБ)'],
  [
    { speedBps: 2_097_152, route: 'relay', direction: 'in' },
    'Принимаем напрямую… · 50% (2.0 МБ из 4.0 МБ) · 2.0 МБ/с · через ретранслятор, без записи на сервер',
  ],
  [{ status: 'connecting', speedBps: 5, route: 'direct' }, 'Устанавливаем прямое соединение… · напрямую'],
  [{ status: 'done', speedBps: 5, route: 'direct' }, 'Файл передан напрямую'],
])('%o reads "%s"', (fields, text) => {
  expect(transferProgressText({ ...half, ...fields })).toBe(text)
})

test('a slow transfer has its speed in КБ', () => {
  expect(formatTransferSpeed(51_200)).toBe('50 КБ/с')
})
