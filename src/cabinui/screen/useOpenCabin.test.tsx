import { act } from 'react'
import { afterEach, expect, it } from 'vitest'
import { setTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { resetTresicStatus, setTresicStatus } from '@/cabins/tresicStatus'
import { useOpenCabin } from '@/cabinui/screen/useOpenCabin'
import { mount } from '@/look/testing/mount'

const Music = () => (useOpenCabin().musicLive ? 'играет' : 'тихо')

let unmount = () => {}
afterEach(() => {
  unmount()
  setTresicSource(false)
  resetTresicStatus()
})

it('has music as soon as a computer is heard, also before its owner has said so', () => {
  unmount = mount(<Music />)
  const after = (change: () => void) => {
    act(change)
    return document.body.textContent
  }
  expect(after(() => {})).toBe('тихо')
  expect(after(() => setTresicStatus({ hearing: true }))).toBe('играет')
  expect(after(() => resetTresicStatus())).toBe('тихо')
  expect(after(() => setTresicSource(true))).toBe('играет')
})
