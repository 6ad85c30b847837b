import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import type { Pen } from '@/look/canvas/shapes'
import { LoginMatter } from '@/look/splash/LoginMatter'

vi.mock('@/look/canvas/animateCanvas', () => ({ animateCanvas: vi.fn(() => () => {}) }))

const KEY = 'tremzor-login-form'

function show(stored: string) {
  sessionStorage.setItem(KEY, stored)
  const place = document.createElement('div')
  const root = createRoot(place)
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(<LoginMatter />))
  const canvas = place.querySelector('canvas')!
  return () => [canvas.dataset.form, sessionStorage.getItem(KEY)]
}

afterEach(() => {
  vi.restoreAllMocks()
})

it.each([
  ['7', ['ripple', '7']],
  ['25', ['lissajous', '12']],
  ['seven', ['lissajous', '12']],
])('starts from the stored figure %s, or from a random one', (stored, expected) => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  expect(show(stored)()).toEqual(expected)
})

it('begins anew after the last figure, and remembers the one it is becoming', () => {
  const figure = show('24')
  const { draw } = vi.mocked(animateCanvas).mock.lastCall![1]
  const pen = { beginPath() {}, rect() {}, fill() {} } as unknown as Pen
  draw(pen, 5.4)
  expect(figure()).toEqual(['chip', '0'])
  draw(pen, 1.15)
  expect(figure()).toEqual(['sphere', '0'])
})
