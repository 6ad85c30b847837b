import { afterEach, beforeEach, expect, test } from 'vitest'
import { cabinSession } from '@/cabins/ports'
import { usePushToTalk } from '@/cabinui/screen/pushToTalk'
import { mount, send } from '@/look/testing/mount'

let heard: string[]
let unmount: () => void

function Cabin() {
  return (
    <>
      <button {...usePushToTalk(true)}>Рация</button>
      <textarea />
      <button>Другая</button>
    </>
  )
}

beforeEach(() => {
  heard = []
  cabinSession.pttDown.connect(() => void heard.push('down'))
  cabinSession.pttUp.connect(() => void heard.push('up'))
  unmount = mount(<Cabin />)
})
afterEach(() => unmount())

const space = (type: string, target: EventTarget = document.body, more: KeyboardEventInit = {}) =>
  send(target, new KeyboardEvent(type, { code: 'Space', key: ' ', bubbles: true, cancelable: true, ...more }))
const [talk, field, other] = ['[data-push-to-talk]', 'textarea', 'button:not([data-push-to-talk])'].map(
  (selector) => () => document.querySelector(selector)!,
) as [() => Element, () => Element, () => Element]

test('holding the space bar talks until it is let go', () => {
  expect(space('keydown')).toBe(false)
  expect(space('keydown', document.body, { repeat: true })).toBe(false)
  space('keyup')
  expect(heard).toEqual(['down', 'up'])
})

test('it types a blank in a field, presses a button, and talks on the button for talking', () => {
  expect(space('keydown', field())).toBe(true)
  expect(space('keydown', other())).toBe(true)
  expect(heard).toEqual([])
  space('keydown', talk())
  expect(heard).toEqual(['down'])
})

test.each([
  ['the window loses the focus', () => send(window, new Event('blur'))],
  ['the screen closes', () => unmount()],
])('nobody stays on the air when %s', (_name, end) => {
  space('keydown')
  end()
  expect(heard).toEqual(['down', 'up'])
})

test('a finger talks as long as it is on the button', () => {
  Object.assign(talk(), { setPointerCapture() {} })
  send(talk(), new PointerEvent('pointerdown', { bubbles: true }))
  send(talk(), new PointerEvent('pointerup', { bubbles: true }))
  expect(heard).toEqual(['down', 'up'])
})
