import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserContext, Page } from '@playwright/test'
import { type Row, readRows } from './readRows'

/** One browser profile with the program open in it, used as a person does: one thing at a time. */
export interface Device {
  name: string
  /** Whose it is: the account's local part. */
  person: string
  /** From when on it must hold every text, in milliseconds. */
  since: number
  page(): Page
  /** Resolves when the program has taken the text. */
  write(chat: string, text: string): Promise<void>
  reload(): Promise<void>
  /** Ends the page's process at once, and opens the program again. */
  kill(): Promise<void>
  /** The device does nothing for a while, and its connections are dead when it wakes up. */
  sleep(ms: number, loseConnections: () => Promise<unknown>): Promise<void>
  /** Every message of the chat, from its beginning on. */
  read(chat: string): Promise<Row[]>
  /** Does something in an open chat that no fault may interrupt. */
  inChat(chat: string, work: (page: Page) => Promise<unknown>): Promise<void>
  /** The program's log over all its runs. */
  log: string[]
}

/** @param name the person's, with a number for a further device */
export async function openDevice(name: string, context: BrowserContext, address: string): Promise<Device> {
  const log: string[] = []
  const openPage = async () => {
    const opened = await context.newPage()
    opened.setDefaultTimeout(120_000) // after a reload, a hanging server keeps everything waiting
    opened.on('console', (line) => log.push(`${new Date().toISOString().slice(11, 23)} ${line.text()}`))
    // Whenever a room shows somebody new, its members must be approved again.
    const approve = opened.getByRole('button', { name: 'Разрешить всем' })
    await opened.addLocatorHandler(approve, (button) => button.click())
    // A text waits for a new device's confirmation, or for a server that hangs. It goes out by itself later.
    const held = opened.getByRole('dialog', { name: /^(Подтвердите устройства собеседника|Не удалось зашифровать)/ })
    await opened.addLocatorHandler(held, (dialog) => dialog.getByRole('button', { name: 'Готово' }).click())
    await opened.goto(address)
    return opened
  }
  let page = await openPage()

  let busy: Promise<unknown> = Promise.resolve()
  const undisturbed = <T>(work: () => Promise<T>): Promise<T> => {
    const done = busy.then(work)
    busy = done.catch(() => {})
    return done
  }

  const openChat = async (chat: string) => {
    const region = page.getByRole('region', { name: chat })
    const row = page.getByRole('button', { name: new RegExp(`^(Группа )?${chat} `) })
    if (!(await region.isVisible())) await row.click()
    await region.waitFor()
  }

  return {
    name,
    person: name.replace(/\d+$/, ''),
    log,
    since: 0,
    page: () => page,
    inChat: (chat, work) =>
      undisturbed(async () => {
        await openChat(chat)
        await work(page)
      }),
    write: (chat, text) =>
      undisturbed(async () => {
        await openChat(chat)
        const field = page.getByRole('textbox', { name: 'Сообщение' })
        await field.fill(text)
        await field.press('Enter')
      }),
    reload: () =>
      undisturbed(async () => {
        log.push('--- reload')
        await page.reload()
      }),
    kill: () =>
      undisturbed(async () => {
        log.push('--- kill')
        const killed = page
        const crash = killed.waitForEvent('crash')
        const tools = await context.newCDPSession(killed)
        tools.send('Page.crash').catch(() => {}) // nobody is left to answer
        await crash
        page = await openPage()
        await killed.close()
      }),
    sleep: (ms, loseConnections) =>
      undisturbed(async () => {
        log.push('--- sleep')
        const tools = await context.newCDPSession(page)
        await tools.send('Debugger.enable')
        await tools.send('Debugger.pause')
        await loseConnections()
        await pause(ms)
        await tools.send('Debugger.disable') // this lets it go on
        await tools.detach()
        log.push('--- wakes up')
      }),
    read: (chat) =>
      undisturbed(async () => {
        await openChat(chat)
        return readRows(page)
      }),
  }
}
