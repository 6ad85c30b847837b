import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import { conversation, type Desk } from './desk'
import { limitRow, ratioRow, type Row } from './row'

const RUNS = 5
const KEYS = 100

interface Figures {
  firstScreen: number
  memory: number
  key: number
  longestTask: number
}

async function openChat(page: Page, name: string): Promise<number> {
  await page.getByRole('button', { name: new RegExp(`^${name} `) }).waitFor()
  await page.locator('.boot-cover').waitFor({ state: 'detached' })
  return page.evaluate(async (wanted) => {
    const row = [...document.querySelectorAll<HTMLElement>('.chat-row')].find((each) =>
      each.textContent.includes(wanted),
    )!
    const started = performance.now()
    row.click()
    while (document.querySelectorAll('[data-msg-key]').length < 20) await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame) // and painted
    return performance.now() - started
  }, name)
}

/** From each key press until its letter is painted; then a scroll through some screens. */
const typeAndScroll = (page: Page) =>
  page.evaluate(async (keys) => {
    let longest = 0
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
    })
    observer.observe({ entryTypes: ['longtask'] })
    const field = document.querySelector<HTMLTextAreaElement>('textarea[aria-label="Сообщение"]')!
    field.focus()
    const times: number[] = []
    for (let n = 0; n < keys; n++) {
      const started = performance.now()
      document.execCommand('insertText', false, 'я')
      times.push(performance.now() - started) // handlers and rendering run at once
      await new Promise(requestAnimationFrame)
    }
    const area = document.querySelector('[role="log"]')!
    for (let n = 0; n < 60; n++) {
      area.scrollTop -= 200
      await new Promise(requestAnimationFrame)
    }
    await new Promise((resolve) => setTimeout(resolve, 100))
    observer.disconnect()
    return { key: times.toSorted((a, b) => a - b)[keys / 2]!, longestTask: longest }
  }, KEYS)

async function measure(desk: Desk, folder: string, name: string): Promise<Figures> {
  const { page, close } = await desk.open(folder)
  const firstScreen = await openChat(page, name)
  await page.waitForTimeout(1000)
  const memory = await page.evaluate(() => {
    const { gc } = globalThis as unknown as { gc: () => void }
    gc()
    gc()
    return (performance as unknown as { memory: { usedJSHeapSize: number } }).memory.usedJSHeapSize / 1e6
  })
  const typing = await typeAndScroll(page)
  await close()
  return { firstScreen, memory, ...typing }
}

/** A chat of years beside a young one, in the same account. */
export async function longChat(desk: Desk): Promise<Row[]> {
  const chats = { long: `vera@${domain}`, short: `yana@${domain}` }
  for (const [name, jid] of Object.entries(chats))
    await desk.raw.iq('set', `<query xmlns="jabber:iq:roster"><item jid="${jid}" name="${name}"/></query>`)
  const folder = desk.folderWith({
    [chats.long]: conversation(chats.long, 10_000),
    [chats.short]: conversation(chats.short, 100),
  })
  const long: Figures[] = []
  const short: Figures[] = []
  for (let run = 0; run < RUNS; run++) {
    long.push(await measure(desk, folder, 'long'))
    short.push(await measure(desk, folder, 'short'))
  }
  const row = (what: string, figure: keyof Figures, unit: string, most: number) =>
    ratioRow(
      { what, beside: 'a chat with 100', unit, most },
      long.map((figures) => figures[figure]),
      short.map((figures) => figures[figure]),
    )
  return [
    row('opens a chat with 10,000 messages', 'firstScreen', 'ms', 1.5),
    row('memory of the page with that chat open', 'memory', 'MB', 1.5),
    row('types in that chat, per key', 'key', 'ms', 1.2),
    limitRow(
      'longest task while typing and scrolling there',
      Math.max(...long.map((figures) => figures.longestTask)),
      'ms',
      50,
    ),
  ]
}
