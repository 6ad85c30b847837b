import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { matterSurface } from '@/look/backdrops/skySurface'
import { animateSurface } from '@/look/canvas/animateCanvas'
import { LoginMatter } from '@/look/splash/LoginMatter'

vi.mock('@/look/canvas/animateCanvas', () => ({ animateSurface: vi.fn(() => () => {}) }))
vi.mock('@/look/canvas/workerSurface', () => ({ canDrawElsewhere: () => true }))
vi.mock('@/look/backdrops/skySurface', () => ({
  matterSurface: vi.fn((place: HTMLElement) => ({
    canvas: place.appendChild(document.createElement('canvas')),
    resize() {},
    draw: vi.fn(() => Promise.resolve()),
    end() {},
  })),
}))

const KEY = 'tremzor-login-form'

async function show(stored: string) {
  sessionStorage.setItem(KEY, stored)
  const place = document.createElement('div')
  const root = createRoot(place)
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(<LoginMatter />))
  const canvas = await vi.waitUntil(() => place.querySelector('canvas'))
  return () => [canvas.dataset.form, sessionStorage.getItem(KEY)]
}

afterEach(() => {
  vi.restoreAllMocks()
})

it.each([
  ['7', ['ripple', '7']],
  ['25', ['lissajous', '12']],
  ['seven', ['lissajous', '12']],
])('starts from the stored figure %s, or from a random one', async (stored, expected) => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  expect((await show(stored))()).toEqual(expected)
})

it('begins at once where nothing else is to be painted', () => {
  const place = document.createElement('div')
  const root = createRoot(place)
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(<LoginMatter centered />))
  expect(place.querySelector('canvas')).not.toBeNull()
})

it('begins anew after the last figure, and remembers the one it is becoming', async () => {
  const figure = await show('24')
  const { draw } = vi.mocked(animateSurface).mock.lastCall![1]
  const drawn = vi.mocked(vi.mocked(matterSurface).mock.results.at(-1)!.value.draw)
  const drawnAfter = (seconds: number) => {
    void draw(seconds)
    return drawn.mock.lastCall![0]
  }
  expect(drawnAfter(5.4)).toMatchObject({ figure: 24, next: 0, share: 0 })
  expect(figure()).toEqual(['chip', '0'])
  expect(drawnAfter(1.1).share).toBeGreaterThan(0.9)
  expect(drawnAfter(0.05)).toMatchObject({ figure: 0, next: 0, share: 0 })
  expect(figure()).toEqual(['sphere', '0'])
})
