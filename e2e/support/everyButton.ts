import type { Page } from '@playwright/test'
import { clickTwice, type Point, tap, tapTwice } from './fingers'

/** What one sees and could press, by name. */
const buttonsIn = (page: Page): Promise<[name: string, at: Point][]> =>
  page.evaluate(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('button:enabled, a[href], [role="button"], summary')]
    return buttons.flatMap((button): [string, [number, number]][] => {
      const { x, y, width, height } = button.getBoundingClientRect()
      const at: [number, number] = [x + width / 2, y + height / 2]
      const name = (button.ariaLabel ?? button.textContent).trim()
      return button.contains(document.elementFromPoint(...at)) ? [[name, at]] : []
    })
  })

/** What the page says, but for the time and the proverbs in an empty field. */
async function shownBy(page: Page): Promise<string> {
  const all = await page.locator('body').ariaSnapshot()
  return all.replaceAll(/\d+:\d+| \[active\]/g, '')
}

/** All that it says until nothing more comes or goes: a press may start what shows late. */
async function shownUntilStill(page: Page): Promise<string[]> {
  const shown: string[] = []
  while (shown.length < 10 && (shown.length < 2 || shown.at(-1) !== shown.at(-2))) {
    await page.waitForTimeout(400)
    shown.push(await shownBy(page))
  }
  return shown
}

/**
 * The buttons that do something else at a double press than at one.
 * @param comeBack shows the screen as it was, whatever was pressed
 */
export async function differingButtons(page: Page, finger: boolean, comeBack: () => Promise<void>): Promise<string[]> {
  const once = finger ? tap : (_: Page, at: Point) => page.mouse.click(...at)
  const twice = finger ? tapTwice : clickTwice
  const differing: string[] = []
  await comeBack()
  const before = (await shownUntilStill(page)).at(-1)
  for (const [button, at] of await buttonsIn(page)) {
    const seen: string[][] = []
    for (const press of [once, twice]) {
      await page.keyboard.press('Escape')
      if ((await shownUntilStill(page)).at(-1) !== before) await comeBack()
      await press(page, at)
      seen.push(await shownUntilStill(page))
    }
    const [one, two] = seen as [string[], string[]]
    if (!one.includes(two.at(-1)!) && !two.includes(one.at(-1)!)) differing.push(button)
  }
  return differing
}
