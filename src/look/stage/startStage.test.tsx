/*
 * Tests that a stage asks for its lost disk again, unless it was stopped in the meantime. The disk
 * renderer and the frame loop are replaced, so only the events and the timer are at work.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { stageLook } from '@/look/stage/flights'
import { startStage } from '@/look/stage/startStage'

/**
 * Mocks are moved above the imports, so the spy they use has to be created up there as well.
 */
const { restore } = vi.hoisted(() => ({ restore: vi.fn() }))
vi.mock('@/look/stage/particleDisk', () => ({ createDiskRenderer: () => ({ render() {}, dispose() {}, restore }) }))
vi.mock('@/look/canvas/frameLoop', () => ({ animate: () => () => {} }))

beforeEach(() => {
  restore.mockClear()
  vi.useFakeTimers()
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it.each([
  ['asks for a lost disk again', false, 1],
  ['leaves a lost disk alone once it has stopped', true, 0],
])('%s', (_, stopped, asked) => {
  // An empty context is enough: the stubbed observer reports no size, and without one nothing is
  // painted.
  const planet = { getContext: () => ({}) } as unknown as HTMLCanvasElement
  const disk = document.createElement('canvas')
  const stage = startStage(document.createElement('div'), planet, disk, stageLook('steady', 0))
  const loss = new Event('webglcontextlost', { cancelable: true })
  disk.dispatchEvent(loss)
  if (stopped) stage.stop()
  vi.runAllTimers()
  expect(loss.defaultPrevented).toBe(true)
  expect(restore).toHaveBeenCalledTimes(asked)
  stage.stop()
})
