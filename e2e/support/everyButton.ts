import type { Locator, Page } from '@playwright/test'
import { type Point, tap, tapTwice } from './fingers'

/** From the chats to a screen, step by step. */
export type Way = readonly (() => Promise<unknown>)[]

interface Found {
  name: string
  at: Point
  /** Another press takes back what it did. */
  isSwitch: boolean
}

/** What one could press there, wherever one has to scroll to. Where each press counts, two are two. */
function pressable(wanted?: string): Found[] {
  const all = document.querySelectorAll<HTMLElement>(
    `button:enabled, a[href], summary, [role="button"], [role="menuitem"], input:is([type="checkbox"], [type="radio"]):enabled`,
  )
  const counts = new Map<string, number>()
  const found: Found[] = []
  for (const button of all) {
    const label = button instanceof HTMLInputElement ? button.labels?.[0]?.textContent : button.textContent
    const called = (button.ariaLabel ?? label ?? '').trim().slice(0, 30)
    const count = (counts.get(called) ?? 0) + 1
    counts.set(called, count)
    const name = count > 1 ? `${called} (${count})` : called
    if ((wanted !== undefined && wanted !== name) || button.closest('[data-each-press]')) continue
    const look = (): Point | undefined => {
      const { x, y, width, height } = button.getBoundingClientRect()
      const at: Point = [x + width / 2, y + height / 2]
      const hit = width * height > 0 ? document.elementFromPoint(...at) : null
      return hit && (button.contains(hit) || hit.closest('label')?.control === button) ? at : undefined
    }
    let at = look()
    if (!at && button.checkVisibility({ visibilityProperty: true })) {
      button.scrollIntoView({ block: 'center', behavior: 'instant' })
      at = look()
    }
    const isSwitch = button.matches('[aria-pressed], [aria-expanded], [type="checkbox"], summary')
    if (at) found.push({ name, at, isSwitch })
  }
  return found
}

/** Resolves once nothing has come or gone for so long. */
const untilStill = (quietMs: number): Promise<void> =>
  new Promise((done) => {
    const end = setTimeout(finish, 4000)
    let quiet = setTimeout(finish, quietMs)
    const watch = new MutationObserver(() => {
      clearTimeout(quiet)
      quiet = setTimeout(finish, quietMs)
    })
    function finish() {
      watch.disconnect()
      clearTimeout(end)
      clearTimeout(quiet)
      done()
    }
    const attributeFilter = ['disabled', 'aria-pressed', 'aria-expanded', 'aria-checked', 'aria-label', 'hidden']
    watch.observe(document.body, { subtree: true, childList: true, characterData: true, attributeFilter })
  })

interface Change {
  gone: string[]
  come: string[]
}

/** The lines that came and went. */
function changes(before: string, after: string): Change {
  const [old, now] = [before.split('\n'), after.split('\n')]
  const without = (lines: string[], others: string[]) => {
    const left = [...others]
    return lines.filter((line) => {
      const at = left.indexOf(line)
      if (at >= 0) left.splice(at, 1)
      return at < 0
    })
  }
  return { gone: without(old, now), come: without(now, old) }
}

/** Where the first press left something behind, as a new note, the next one finds more, and adds as much. */
function isAlike(one: Change, two: Change): boolean {
  const added = ({ come }: Change) => come.join('\n').replaceAll(/\d+/g, '')
  return added(one) === added(two) && one.gone.length > 0 === two.gone.length > 0
}

/** What leads back to the chats from wherever one is. */
const BACK: (string | RegExp)[] = [
  'Положить трубку',
  'Отклонить',
  'Отмена',
  'Закрыть',
  'Назад к списку',
  'Чаты',
  /^Показать (разделы|список)/,
]

export async function goHome(page: Page): Promise<void> {
  await page.keyboard.press('Escape') // a menu
  for (const name of BACK) {
    const button: Locator = page.getByRole('button', { name, exact: true }).last()
    if (await button.isVisible()) await button.click({ timeout: 2000 }).catch(() => {}) // covered, or gone by itself
  }
}

/**
 * The buttons that do something else at a double press than at one.
 * @param restart shows the chats, whatever was pressed
 */
export async function differingButtons(page: Page, way: Way, restart: () => Promise<unknown>): Promise<string[]> {
  let opened: string[] = []
  page.on('popup', (popup) => {
    opened.push('a window')
    void popup.close().catch(() => {})
  })
  page.on('filechooser', () => opened.push('a choice of files'))
  page.on('download', () => opened.push('a download'))

  /** What the page says, but for what changes by itself. */
  const look = async (quietMs = 300) => {
    await page.evaluate(untilStill, quietMs)
    const all = await page.locator('body').ariaSnapshot()
    return all.replaceAll(/\d+:\d+| \[active\]|\d{3} \d{3}|\d+ ?(ms|мс)|, говорит/g, '')
  }
  const find = async (button: string) => (await page.evaluate(pressable, button))[0]
  let pressedAt = 0
  const press = async (at: Point, count: 1 | 2) => {
    await page.waitForTimeout(Math.max(0, pressedAt + 1000 - Date.now())) // it would belong to the one before, which a busy page met late
    await (count === 2 ? tapTwice : tap)(page, at)
    pressedAt = Date.now()
  }

  /** What the page showed after each step of the way. */
  const stages: string[] = []
  const goOn = async (from: number) => {
    for (let step = from; step < way.length; step++) {
      await way[step]!()
      stages[step + 1] = await look()
    }
  }
  const comeBack = async (button: string, seen: string): Promise<void> => {
    const isBack = async () => {
      const stage = stages.lastIndexOf(seen)
      if (stage >= 0) await goOn(stage)
      return stage >= 0
    }
    if (await isBack()) return
    const pressed = await find(button)
    if (pressed?.isSwitch && changes(screen(), seen).come.length < 3) {
      await press(pressed.at, 1)
      seen = await look()
      if (await isBack()) return
    }
    for (const back of [() => page.keyboard.press('Escape'), () => goHome(page), restart]) {
      await back()
      seen = await look()
      if (await isBack()) return
    }
    stages[0] = seen
    await goOn(0)
  }

  stages[0] = await look(1000)
  await goOn(0)
  const screen = () => stages[way.length]!
  /** What differs, in the lines that came and went. */
  const difference = async (button: string, quietMs: number): Promise<string | undefined> => {
    const seen: string[] = []
    const did: Change[] = []
    for (const count of [1, 2] as const) {
      const place = await find(button)
      if (!place) return // one press was for good
      const before = screen()
      opened = []
      await press(place.at, count)
      const after = await look(quietMs)
      const all = [after, ...opened].join('\n')
      seen.push(all)
      did.push(changes(before, all))
      await comeBack(button, after)
    }
    const [one, two] = did as [Change, Change]
    if (seen[0] === seen[1] || isAlike(one, two)) return
    return `${button}: once ${JSON.stringify(one)}, twice ${JSON.stringify(two)}`
  }
  const differing: string[] = []
  const buttons = await page.evaluate(pressable, undefined)
  if (buttons.length === 0) throw new Error('The way leads to no button')
  for (const { name } of buttons) {
    // What was still loading at the first look shows at a longer one.
    const found = (await difference(name, 350)) && (await difference(name, 1500))
    if (found) differing.push(found)
  }
  return differing
}
