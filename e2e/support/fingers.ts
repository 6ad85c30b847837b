import type { CDPSession, Locator, Page } from '@playwright/test'

/*
 * Presses as people make them. Playwright's own wait until a thing is ready for them, and no page scrolls by its taps.
 * Here only the first touch is aimed; whatever lies there a moment later gets the next one.
 */

export type Point = [x: number, y: number]

/** Something, or a place on the screen. */
export type Target = Locator | Point

const screens = new WeakMap<Page, Promise<CDPSession>>()

/** One for a whole touch. */
function screenOf(page: Page): Promise<CDPSession> {
  const screen = screens.get(page) ?? page.context().newCDPSession(page)
  screens.set(page, screen)
  return screen
}

/** Real touches, for what the gestures below don't have. Each call names all fingers that are down then. */
export async function touch(
  page: Page,
  type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel',
  ...fingers: Point[]
): Promise<void> {
  const touchPoints = fingers.map(([x, y], id) => ({ x, y, id }))
  await (await screenOf(page)).send('Input.dispatchTouchEvent', { type, touchPoints })
}

/** Where a finger lands that aims at something: once it is there, uncovered, and has stopped moving. */
export async function middleOf(target: Target): Promise<Point> {
  if (Array.isArray(target)) return target
  await target.hover({ trial: true })
  const { x, y, width, height } = (await target.boundingBox())!
  return [x + width / 2, y + height / 2]
}

interface Letting {
  /** How long the finger lies still before it lets go. */
  rest?: number
  /** The system takes the touch, for a gesture of its own or a call: the finger never lets go. */
  takenAway?: boolean
}

async function letGo(page: Page, { rest = 0, takenAway = false }: Letting): Promise<void> {
  await pause(rest)
  await touch(page, takenAway ? 'touchCancel' : 'touchEnd')
}

export async function hold(page: Page, target: Target, ms = 700, letting: Letting = {}): Promise<void> {
  await touch(page, 'touchStart', await middleOf(target))
  await letGo(page, { rest: ms, ...letting })
}

export const tap = (page: Page, target: Target): Promise<void> => hold(page, target, 60)

/**
 * A press that the browser judges as on a phone: only here a long one, or one that slips, makes no click by itself. Touches
 * as those above switch that off. From then on the page takes no other presses.
 */
export async function pressSlowly(
  page: Page,
  target: Target,
  ms: number,
  [right, down]: Point = [0, 0],
): Promise<void> {
  const [x, y] = await middleOf(target)
  const screen = await screenOf(page)
  await screen.send('Emulation.setEmitTouchEventsForMouse', { enabled: true, configuration: 'mobile' })
  const send = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', at: Point) => {
    const event = { type, x: at[0], y: at[1], button: 'left', buttons: 1, clickCount: 1 } as const
    screen.send('Input.dispatchMouseEvent', event).catch(() => {}) // some are never answered
  }
  send('mousePressed', [x, y])
  await pause(ms)
  const end: Point = [x + right, y + down]
  if (right || down) send('mouseMoved', end)
  send('mouseReleased', end)
}

type Step = { count: number; down: boolean; timestamp: number }

/** Two presses, however busy the machine is: each event says when it was meant to come. */
async function twice(between: number, send: (step: Step) => Promise<unknown>): Promise<void> {
  const began = Date.now()
  const steps = [1, 2].flatMap((count) => [true, false].map((down) => ({ count, down })))
  for (const { count, down } of steps) {
    const at = began + (count === 2 ? 60 + between : 0) + (down ? 0 : 60)
    await pause(at - Date.now())
    await send({ count, down, timestamp: at / 1000 })
  }
}

/** Both at the same place, as of people who press everything twice. */
export async function tapTwice(page: Page, target: Target, between = 120): Promise<void> {
  const [x, y] = await middleOf(target)
  const screen = await screenOf(page)
  await twice(between, ({ down, timestamp }) =>
    screen.send('Input.dispatchTouchEvent', {
      type: down ? 'touchStart' : 'touchEnd',
      touchPoints: down ? [{ x, y }] : [],
      timestamp,
    }),
  )
}

/** The same with a mouse. */
export async function clickTwice(page: Page, target: Target, between = 120): Promise<void> {
  const [x, y] = await middleOf(target)
  const screen = await screenOf(page)
  await page.mouse.move(x, y)
  await twice(between, ({ count: clickCount, down, timestamp }) => {
    const type = down ? 'mousePressed' : 'mouseReleased'
    return screen.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount, timestamp })
  })
}

/** @param by how far, in pixels */
export async function swipe(
  page: Page,
  target: Target,
  by: Point,
  { ms = 250, ...letting }: Letting & { ms?: number } = {},
): Promise<void> {
  const [x, y] = await middleOf(target)
  await touch(page, 'touchStart', [x, y])
  await glide(ms, (done) => touch(page, 'touchMove', [x + by[0] * done, y + by[1] * done]))
  await letGo(page, letting)
}

/** Two fingers, from so many pixels between them to so many. */
export async function pinch(page: Page, target: Target, from: number, to: number): Promise<void> {
  const [x, y] = await middleOf(target)
  const apart = (width: number): Point[] => [
    [x - width / 2, y],
    [x + width / 2, y],
  ]
  await touch(page, 'touchStart', ...apart(from))
  await glide(300, (done) => touch(page, 'touchMove', ...apart(from + (to - from) * done)))
  await touch(page, 'touchEnd')
}

/** A hand is as fast on a busy machine: it is seen at fewer places there. */
async function glide(ms: number, move: (done: number) => Promise<void>): Promise<void> {
  const began = Date.now()
  for (let done = 0; done < 1;) {
    await pause(ms / 10)
    done = Math.min(1, (Date.now() - began) / ms)
    await move(done)
  }
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
