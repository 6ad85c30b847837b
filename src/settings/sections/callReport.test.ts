import { expect, test } from 'vitest'
import { callReport } from '@/settings/sections/callReport'

test('the report names what keeps a phone from ringing', () => {
  expect(callReport(null)).toBe('только на телефоне')
  const report = callReport({
    notificationsEnabled: true,
    manufacturer: 'REDMI',
    standbyBucket: 45,
    lastPushOriginalPriority: 1,
    lastPushPriority: 2,
  })
  expect(report).toContain('последний пуш дошёл: НИ РАЗУ')
  expect(report).toContain('корзина простоя: ОГРАНИЧЕННАЯ')
  expect(report).toContain('приоритет последнего пуша: обычный – снижен системой')
  expect(report).toMatch(/\n\nУ этого производителя/)
})
