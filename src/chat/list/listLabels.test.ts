import { expect, it } from 'vitest'
import { parsePreviewText } from '@/chat/list/previewText'
import { chatTimeLabel, dayLabel } from '@/chat/list/timeLabels'

const at = (text: string) => new Date(text).getTime()
const now = at('2026-03-10T00:05')

it.each([
  ['2026-03-10T00:10', '00:10', 'Сегодня'],
  ['2026-03-09T23:50', 'вчера', 'Вчера'],
  ['2026-03-04T12:00', 'ср', '4 марта'],
  ['2026-03-03T23:59', '03.03', '3 марта'],
  ['2025-12-31T23:59', '31.12.25', '31 декабря 2025'],
])('labels %s', (time, inList, inChat) => {
  expect([chatTimeLabel(at(time), now), dayLabel(at(time), now)]).toEqual([inList, inChat])
})

it('has no label without a time', () => {
  expect([undefined, 0, NaN].map((time) => chatTimeLabel(time, now))).toEqual(['', '', ''])
})

it.each([
  ['Вы: 🎤 Голосовое', { author: 'Вы: ', icon: 'mic', text: 'Голосовое' }],
  ['🖼\uFE0F Фото', { author: '', icon: 'image', text: 'Фото' }],
  ['Борис: 📎 смета: итог.pdf', { author: 'Борис: ', icon: 'attach', text: 'смета: итог.pdf' }],
  ['Важно: завтра в десять', { author: '', text: 'Важно: завтра в десять' }],
])('splits the preview %j', (preview, parts) => {
  expect(parsePreviewText(preview)).toEqual(parts)
})
