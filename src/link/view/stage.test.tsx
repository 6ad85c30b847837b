import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { patchDeskState } from '@/link/desk/deskState'
import { useLinkSession } from '@/link/session/sessionState'
import { openDesk, type FakeChannel } from '@/link/testing/openDesk'
import { createKeyboard } from '@/link/view/chords'
import type { LinkControlMode } from '@/link/view/controlMode'
import { listenToStage } from '@/link/view/listenToStage'
import { StageView } from '@/link/view/stageView'

let channel: FakeChannel
let view: StageView
let stage: HTMLElement
let stop: () => void

/** A stage of 800 × 600 that shows 1600 × 1200: each pixel is a part of 1/800 and 1/600. */
function openStage(mode: LinkControlMode): void {
  ;({ channel } = openDesk('watch'))
  patchDeskState({ peerArmed: true })
  stage = document.body.appendChild(document.createElement('div'))
  stage.tabIndex = 0
  Object.defineProperties(stage, { clientWidth: { value: 800 }, clientHeight: { value: 600 } })
  stage.setPointerCapture = () => {}
  view = new StageView(mode)
  view.attach(stage, document.createElement('div'))
  view.setVideoSize(1600, 1200)
  stop = listenToStage(view, stage)
}

beforeEach(() => {
  vi.useFakeTimers()
  openStage('touchpad')
})
afterEach(() => {
  stop()
  view.detach()
  stage.remove()
  vi.useRealTimers()
})

interface Where {
  x?: number
  y?: number
  id?: number
  button?: number
  buttons?: number
}
function pointer(type: string, pointerType: string, { x = 0, y = 0, id = 1, button = 0, buttons = 0 }: Where) {
  const init = { clientX: x, clientY: y, pointerId: id, button, buttons, pointerType, bubbles: true }
  stage.dispatchEvent(new PointerEvent(`pointer${type}`, init))
}
const touch = (type: string, x: number, y: number, id = 1) => pointer(type, 'touch', { x, y, id })

/** What left since the last look: the button codes, "wheel" and keys. */
function left(): string {
  vi.advanceTimersByTime(20) // a frame
  const all = channel.sent.splice(0).map((message) => {
    if (message.t === 'ptr') return `${message.b}@${Math.round(message.x * 800)},${Math.round(message.y * 600)}`
    if (message.t === 'key') return `${message.code}${message.down ? '↓' : '↑'}`
    return message.t === 'wheel' ? `wheel ${message.dx},${message.dy}` : JSON.stringify(message)
  })
  return all.join(' ')
}

test('the mouse clicks where it is, and lets go wherever it is', () => {
  pointer('down', 'mouse', { x: 80, y: 60 })
  pointer('move', 'mouse', { x: 160, y: 60, button: -1, buttons: 1 })
  pointer('move', 'mouse', { x: 200, y: 60, button: -1, buttons: 1 })
  pointer('up', 'mouse', { x: 900, y: 60 })
  expect(left()).toBe('1@80,60 0@200,60 2@200,60')
  pointer('down', 'mouse', { x: 80, y: 60 })
  pointer('move', 'mouse', { x: 80, y: 60, button: 2, buttons: 3 }) // the second button, while the first is down
  pointer('move', 'mouse', { x: 80, y: 60, button: 0, buttons: 2 })
  pointer('up', 'mouse', { x: 80, y: 60, button: 2 })
  expect(left()).toBe('1@80,60 0@80,60 3@80,60 0@80,60 2@80,60 4@80,60')
})

test('keys whose release goes elsewhere are let go', () => {
  const key = (type: string, code: string) => {
    const event = new KeyboardEvent(type, { code, cancelable: true, bubbles: true })
    stage.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect(key('keydown', 'AltLeft')).toBe(true)
  key('keydown', 'Tab')
  window.dispatchEvent(new Event('blur'))
  expect(left()).toBe('AltLeft↓ Tab↓ AltLeft↑ Tab↑')
  key('keydown', 'ShiftLeft')
  stop()
  expect(left()).toBe('ShiftLeft↓ ShiftLeft↑')
  patchDeskState({ peerArmed: false })
  openStage('direct')
  patchDeskState({ peerArmed: false })
  expect(key('keydown', 'Tab')).toBe(false)
})

const tap = (x: number, y: number) => {
  touch('down', x, y)
  touch('up', x, y)
}
const longPress = (x: number, y: number) => {
  touch('down', x, y)
  vi.advanceTimersByTime(450)
  touch('up', x, y)
}
const twoFingerTap = () => {
  touch('down', 100, 100)
  touch('down', 200, 100, 2)
  touch('up', 100, 100)
  touch('up', 200, 100, 2)
}
const drag = (x: number, y: number, by: number) => {
  touch('down', x, y)
  touch('move', x + by, y)
  touch('up', x + by, y)
}
const twoFingersDown = () => {
  touch('down', 100, 100)
  touch('down', 200, 100, 2)
  touch('move', 100, 110)
  touch('move', 200, 110, 2)
  touch('up', 100, 110)
  touch('up', 200, 110, 2)
}

test.each<[LinkControlMode, string, () => void, string]>([
  ['touchpad', 'tap', () => tap(80, 60), '1@400,300 2@400,300'],
  ['direct', 'tap', () => tap(80, 60), '1@80,60 2@80,60'],
  ['pan', 'tap', () => tap(80, 60), ''],
  ['touchpad', 'long press', () => longPress(80, 60), '3@400,300 4@400,300'],
  ['direct', 'long press', () => longPress(80, 60), '3@80,60 4@80,60'],
  ['touchpad', 'two-finger tap', twoFingerTap, '3@400,300 4@400,300'],
  ['pan', 'two-finger tap', twoFingerTap, ''],
  ['direct', 'drag', () => drag(80, 60, 40), '1@80,60 0@120,60 2@120,60'],
  ['pan', 'drag', () => drag(80, 60, 40), 'wheel -96,0'],
  ['touchpad', 'two fingers down', twoFingersDown, 'wheel 0,12 wheel 0,12'],
])('%s mode: %s', (mode, _gesture, act, expected) => {
  view.setMode(mode)
  act()
  expect(left()).toBe(expected)
})

test('on the touchpad, a tap and then a stroke drags; a second finger lets go', () => {
  tap(80, 60)
  touch('down', 82, 60)
  touch('move', 102, 60)
  expect(left()).toMatch(/^1@400,300 2@400,300 1@400,300 0@4\d\d,300$/)
  touch('down', 200, 60, 2)
  expect(left()).toMatch(/^2@4\d\d,300$/)
})

test('without control the picture still zooms, and nothing leaves', () => {
  patchDeskState({ peerArmed: false })
  view.setMode('pan')
  tap(400, 300)
  tap(400, 300)
  expect(view.transform.zoom).toBe(2.2)
  drag(400, 300, 40)
  stage.dispatchEvent(new WheelEvent('wheel', { deltaY: 100, cancelable: true }))
  pointer('down', 'mouse', { x: 80, y: 60 })
  pointer('up', 'mouse', { x: 80, y: 60 })
  expect(left()).toBe('')
})

test('a picture that stands still takes no presses, and what was pressed before is let go', () => {
  onTestFinished(() => useLinkSession.setState({ lost: false }))
  pointer('down', 'mouse', { x: 80, y: 60 })
  useLinkSession.setState({ lost: true })
  pointer('move', 'mouse', { x: 160, y: 60, button: -1, buttons: 1 })
  pointer('up', 'mouse', { x: 160, y: 60 })
  pointer('down', 'mouse', { x: 80, y: 60 })
  view.toggleDragLock()
  createKeyboard().enterText('дом')
  expect([left(), view.shown.getState().dragLock]).toEqual(['1@80,60 2@160,60', false])
})

test('the lock on the left button ends with whatever lets the button go', () => {
  view.setMode('direct')
  view.toggleDragLock()
  tap(80, 60)
  expect([left(), view.shown.getState().dragLock]).toEqual(['1@400,300 1@80,60 2@80,60', false])
})

test('a held button is let go when the mode changes or the view goes away', () => {
  view.setMode('pan')
  view.toggleDragLock()
  expect([left(), view.shown.getState().mode]).toEqual(['1@400,300', 'touchpad'])
  view.setMode('pan')
  expect(left()).toBe('2@400,300')
  view.toggleDragLock()
  view.detach()
  expect(left()).toBe('1@400,300 2@400,300')
})

test('latched modifiers act once, on the next other key', () => {
  const keyboard = createKeyboard()
  keyboard.toggleModifier('ShiftLeft')
  keyboard.pressChord(['ControlLeft', 'KeyC'])
  expect(left()).toBe('ShiftLeft↓ ControlLeft↓ KeyC↓ KeyC↑ ControlLeft↑ ShiftLeft↑')
  keyboard.toggleModifier('ControlLeft')
  keyboard.enterText('ц')
  expect(left()).toBe('ControlLeft↓ {"t":"text","text":"ц"}')
  keyboard.enterText('c')
  expect(left()).toBe('KeyC↓ KeyC↑ ControlLeft↑')
  keyboard.toggleModifier('AltLeft')
  keyboard.releaseLatched()
  expect(left()).toBe('AltLeft↓ AltLeft↑')
  keyboard.enterText(`${'a'.repeat(127)}😀`)
  expect(channel.sent.map((message) => message.t === 'text' && message.text.length)).toEqual([127, 2])
})
