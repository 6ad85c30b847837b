import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { mount } from '@/look/testing/mount'
import { SoundPicker } from '@/settings/sections/SoundPicker'

test('a ringtone that fell silent, or was stopped, plays again at the next press', () => {
  const players: { paused: boolean; ended: boolean }[] = []
  class Player {
    paused = true
    ended = false
    constructor() {
      players.push(this)
    }
    play() {
      this.paused = false
      return Promise.resolve()
    }
    pause() {
      this.paused = true
    }
  }
  vi.stubGlobal('Audio', Player)
  const close = mount(<SoundPicker />)
  const chip = [...document.querySelectorAll('button')].find(({ title }) => title.includes('ещё раз – стоп'))!
  const press = () => act(() => chip.click())
  const sounding = () => players.filter(({ paused, ended }) => !paused && !ended).length
  press()
  expect(sounding()).toBe(1)
  press()
  expect(sounding()).toBe(0)
  press()
  expect(sounding()).toBe(1)
  players.at(-1)!.ended = true
  press()
  expect(sounding()).toBe(1)
  close()
  vi.unstubAllGlobals()
})
