import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { NowPlaying } from '@/cabinui/tresic/NowPlaying'
import { mount, press } from '@/look/testing/mount'

const sought = vi.hoisted(() => [] as number[])
vi.mock('@/cabinui/tresic/withMusic', () => ({
  withMusic: (work: (music: unknown) => unknown) =>
    work({ controls: { seek: (place: number) => void sought.push(place) } }),
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())
const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms))

test('arrow keys move the song by five seconds: at once, and many of them in two steps', () => {
  const track = { id: 't', url: '', title: 'Т', artist: '', durationMs: 60_000, by: 'Анна' }
  const view = { hostNick: 'Анна', canControl: true, duration: 60_000, position: 20_000, status: '' }
  const unmount = mount(<NowPlaying music={{ ...NO_CABIN, nowPlaying: { track } }} view={view} />)
  const slider = document.querySelector('input')!
  slider.focus()
  press('ArrowRight')
  pass(10)
  expect(sought).toEqual([25_000])
  for (let i = 0; i < 3; i++) press('ArrowRight')
  pass(700)
  expect(sought).toEqual([25_000, 40_000])
  // The music needs a moment; until then the slider stays where the user put it.
  expect(slider.getAttribute('aria-valuetext')).toBe('0:40')
  pass(2000)
  expect(slider.getAttribute('aria-valuetext')).toBe('0:20')
  for (let i = 0; i < 9; i++) press('ArrowLeft')
  pass(700)
  expect(sought.at(-1)).toBe(0)
  unmount()
})
