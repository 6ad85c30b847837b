import { expect, test } from 'vitest'
import { userErrorText } from '@/core/errorText'

test.each([
  [new Error('Пинкод не подошёл'), 'Пинкод не подошёл'],
  [new DOMException('The quota has been exceeded.', 'QuotaExceededError'), /^Не хватает места/],
  [new DOMException('Could not start video source', 'NotReadableError'), /заняты другой программой/],
  [new DOMException('The requested file could not be read', 'NotReadableError'), /^Файл не прочитался/],
  [new DOMException('The I/O read operation failed.', 'NotReadableError'), /^Файл не прочитался/],
  [new DOMException('Requested device not found', 'NotFoundError'), /^Устройство не найдено/],
  [new TypeError('Failed to fetch'), /^Связь оборвалась/],
  [new Error('Not connected'), 'Нет соединения с сервером'],
  [new Error('undefined is not a function'), 'Не вышло'],
  ['', 'Не вышло'],
])('the user reads no English: %s', (error, text) => {
  expect(userErrorText(error, 'Не вышло')).toMatch(text)
})
