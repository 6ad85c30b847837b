import type { Keyboard, Locator, Page } from '@playwright/test'
import { patience } from './conditions'

/** The program takes two presses within this time, at one place, for one. */
const SECOND_LOOK_MS = 550
const SAME_PLACE_PX = 36
/** Or so long where the first one closed what it met. */
const LAST_LOOK_MS = 1650

declare global {
  interface Window {
    lastClick?: { at: number; x: number; y: number; closes: Element | null }
    lastKey?: { at: number; key: string }
  }
}

/** For the page: remembers where somebody pressed last, and which key. */
export function rememberLastClick(): void {
  window.addEventListener(
    'click',
    ({ timeStamp: at, clientX: x, clientY: y, detail, target }) => {
      const closes = (target as Element).closest('[data-farewell], [role="menuitem"], .chat-row')
      if (detail) window.lastClick = { at, x, y, closes }
    },
    true,
  )
  window.addEventListener('keydown', ({ timeStamp: at, key }) => (window.lastKey = { at, key }), true)
  window.addEventListener('input', () => (window.lastKey = undefined), true)
}

/** The same before he presses that key again. */
const timeBetweenKeys = ([pause, key]: [number, string]): number =>
  window.lastKey?.key === key ? pause - (performance.now() - window.lastKey.at) : 0

async function lookBetweenKeys(page: Page | undefined, key: string): Promise<void> {
  if (key !== 'Enter' && key !== 'Space') return
  const wait = await page?.evaluate(timeBetweenKeys, [SECOND_LOOK_MS, key === 'Space' ? ' ' : key] as [number, string])
  if (wait && wait > 0) await new Promise((done) => setTimeout(done, wait))
}

/** How long somebody looks before he presses at the same place again. */
function timeToLook(element: Element, [pause, near, lastPause]: [number, number, number]): number {
  const last = window.lastClick
  const { left, top, width, height } = element.getBoundingClientRect()
  const [x, y] = [left + width / 2, top + height / 2]
  // What is out of reach is scrolled first, perhaps to that very place.
  const isInReach = element.contains(document.elementFromPoint(x, y))
  const isNear = last && (!isInReach || Math.hypot(x - last.x, y - last.y) < near)
  return isNear ? (last.closes?.checkVisibility() === false ? lastPause : pause) - (performance.now() - last.at) : 0
}

/** The program takes a press for the chat, or the text, that has just lain there. */
export const ROW_STANDS_MS = 510

/** For the page: resolves once such a row has stood still for as long as people take to press it. */
export async function untilRowStands(element: Element, ms: number): Promise<void> {
  if (!element.closest('.chat-row, .msg')) return
  for (let before = Number.NaN; ;) {
    const { top } = element.getBoundingClientRect()
    if (top === before || !element.isConnected) return
    before = top
    await new Promise((done) => setTimeout(done, ms))
  }
}

/**
 * The program puts the focus where one writes a frame or two after a press, which is before any hand is at the keys. A
 * hidden page, or one whose clock stands, has no frames.
 */
async function reachForKeys(page: Page | undefined): Promise<void> {
  const frames = page?.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
  await Promise.race([frames?.catch(() => {}), new Promise((done) => setTimeout(done, 100 * patience))])
}

let isUnhurried = false
const pages = new WeakMap<Keyboard, Page>()

/** A journey finds the next button faster than any eye. From now on it looks, as people do, before it presses again. */
export function lookBetweenPresses(page: Page): void {
  pages.set(page.keyboard, page)
  if (isUnhurried) return
  isUnhurried = true
  const locators = Object.getPrototypeOf(page.locator('body')) as Locator
  for (const name of ['click', 'check', 'uncheck', 'tap'] as const) {
    const press = locators[name]
    locators[name] = async function (this: Locator, options) {
      const looks: [number, number, number] = [SECOND_LOOK_MS, SAME_PLACE_PX, LAST_LOOK_MS]
      const wait = await this.evaluate(timeToLook, looks, options)
      if (wait > 0) await new Promise((done) => setTimeout(done, wait))
      await this.evaluate(untilRowStands, ROW_STANDS_MS * patience, options) // a slow page notes late that it moved
      return press.call(this, options)
    }
  }
  const pressKey = Reflect.get(locators, 'press') as Locator['press']
  locators.press = async function (this: Locator, key, options) {
    await reachForKeys(this.page())
    await lookBetweenKeys(this.page(), key)
    return pressKey.call(this, key, options)
  }
  const keyboards = Object.getPrototypeOf(page.keyboard) as Keyboard
  const typeKey = Reflect.get(keyboards, 'press') as Keyboard['press']
  keyboards.press = async function (this: Keyboard, key, options) {
    await reachForKeys(pages.get(this))
    await lookBetweenKeys(pages.get(this), key)
    return typeKey.call(this, key, options)
  }
  const fill = Reflect.get(locators, 'fill') as Locator['fill']
  locators.fill = async function (this: Locator, text, options) {
    await reachForKeys(this.page())
    return fill.call(this, text, options)
  }
  const type = Reflect.get(keyboards, 'type') as Keyboard['type']
  keyboards.type = async function (this: Keyboard, text, options) {
    await reachForKeys(pages.get(this))
    return type.call(this, text, options)
  }
}
