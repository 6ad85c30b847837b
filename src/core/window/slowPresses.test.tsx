import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { takeSlowPresses } from '@/core/window/slowPresses'

takeSlowPresses()

const clicked = vi.fn()
beforeEach(() => {
  vi.useFakeTimers()
  clicked.mockClear()
  document.body.innerHTML = `<button id="answer" style="touch-action: pinch-zoom"><i id="icon"></i></button>
    <button id="row"></button><button id="other"></button><button id="off" disabled></button><a id="link" href="#there"></a>`
  document.body.onclick = clicked
})
afterEach(() => vi.useRealTimers())

const find = (id: string) => document.getElementById(id)!

interface Touch {
  on?: string
  ms?: number
  slip?: number
  /** What lies under the finger when it is lifted. */
  lying?: string
  pointerType?: string
  meanwhile?: (target: Element) => void
  /** After so long the phone sends a click itself. */
  ownClick?: number
}

function touch({ on = 'icon', ms = 850, slip = 0, lying = on, ...more }: Touch): void {
  const { pointerType = 'touch', meanwhile, ownClick } = more
  const target = find(on)
  document.elementFromPoint = () => find(lying)
  const send = (type: string, clientX: number, timeStamp: number) => {
    const event = new PointerEvent(type, { bubbles: true, clientX, pointerType, isPrimary: true })
    Object.defineProperty(event, 'timeStamp', { value: timeStamp })
    target.dispatchEvent(event)
  }
  send('pointerdown', 100, 10_000)
  meanwhile?.(target)
  if (slip) send('pointermove', 100 + slip, 10_000 + ms)
  send('pointerup', 100 + slip, 10_000 + ms)
  if (ownClick !== undefined) {
    vi.advanceTimersByTime(ownClick)
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
  }
  vi.runAllTimers()
}

const say =
  (type: string, init: PointerEventInit = {}) =>
  (target: Element) =>
    void target.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, ...init }))

function openMenu(target: Element): void {
  target.addEventListener('contextmenu', (event) => event.preventDefault())
  say('contextmenu')(target)
}

it.each<[finger: string, presses: number, touch: Touch]>([
  ['rests on a button', 1, { meanwhile: say('contextmenu') }],
  ['slips on a button from which nothing scrolls', 1, { ms: 200, slip: 14 }],
  ['rests where the phone sends a click itself', 1, { ownClick: 5 }],
  ['rests where a busy phone sends its click late', 1, { ownClick: 500 }],
  ['is quick, which any phone reports', 0, { ms: 100 }],
  ['holds what has a menu', 0, { meanwhile: openMenu }],
  ['drags what can be dragged', 0, { on: 'row', slip: 14 }],
  ['scrolls', 0, { meanwhile: say('pointercancel') }],
  ['is joined by a second one', 0, { meanwhile: say('pointerdown', { pointerType: 'touch', isPrimary: false }) }],
  ['leaves the button', 0, { slip: 90, lying: 'other' }],
  ['rests while something comes under it', 0, { lying: 'other' }],
  ['rests while its button goes', 0, { meanwhile: () => find('answer').replaceWith(find('other')), lying: 'other' }],
  ['rests on what is switched off', 0, { on: 'off' }],
  ['holds a link', 0, { on: 'link' }],
  ['is a mouse', 0, { pointerType: 'mouse' }],
])('a finger that %s presses %i times', (_finger, presses, how) => {
  touch(how)
  expect(clicked).toHaveBeenCalledTimes(presses)
})
