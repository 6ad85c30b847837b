import { expect, onTestFinished, test, vi } from 'vitest'
import type { Pen } from '@/look/canvas/shapes'
import { drawLiquid } from '@/look/liquid/drawLiquid'
import { liquidGlass } from '@/look/liquid/liquidGlass'

vi.mock('@/look/liquid/drawLiquid')

test('the liquid is drawn often only while it is stirred, and not at all once it stands still', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const glass = liquidGlass({ clearRect() {} } as unknown as Pen)
  const ink = { css: '' } as never
  glass.draw({ gold: ink, goldLight: ink, black: ink })
  const drawnIn = (ms: number) => {
    vi.mocked(drawLiquid).mockClear()
    vi.advanceTimersByTime(ms)
    return vi.mocked(drawLiquid).mock.calls.length
  }
  glass.draw({ pace: 'full' })
  expect(drawnIn(2000)).toBeLessThan(20)
  glass.draw({ kick: 13 })
  expect(drawnIn(500)).toBeGreaterThan(12)
  vi.advanceTimersByTime(5000)
  expect(drawnIn(2000)).toBeLessThan(20)
  glass.draw({ pace: 'still' })
  expect(drawnIn(2000)).toBe(0)
})
