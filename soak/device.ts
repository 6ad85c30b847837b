import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Locator, Page } from '@playwright/test'
import { ROW_STANDS_MS, untilRowStands } from '../e2e/support/unhurried'
import { drawnRows, readRows, type Row } from './readRows'
import { oneAtATime, until } from './waiting'
import type { Shell, World } from './world'

/** One browser profile with the program open in it, used as a person does: one thing at a time. */
export interface Device {
  name: string
  /** Whose it is: the account's local part. */
  person: string
  /** From when on it must hold every text, in milliseconds. */
  since: number
  /** Under which number the others know its keys, once it has some. */
  id(): string | undefined
  /** Does something that no fault of this device may interrupt. */
  undisturbed<T>(work: (page: Page) => Promise<T>): Promise<T>
  /** The same in an open chat, where the list of a contact's devices then stays open. */
  compareFingerprints(chat: string, work: (page: Page) => Promise<void>): Promise<void>
  /** Answers when the program took the text, and what the chat showed just before. */
  write(chat: string, text: string): Promise<{ at: number; rows: Row[] }>
  /** Sends a photo or a document. Answers once it would outlive the page. */
  sendFile(chat: string, file: PickedFile): Promise<{ at: number; rows: Row[]; id: string }>
  /** Writes, and after that time ends the page's process and opens the program again. */
  writeAndDie(chat: string, text: string, afterMs: number): Promise<{ at: number; rows: Row[] }>
  /** Deletes a text for everybody, gives it another one, or reacts to it. Answers whether it came to that. */
  change(chat: string, row: Row, how: Change): Promise<boolean>
  /** Presses the mark of a text that failed. */
  sendAgain(chat: string, row: Row): Promise<void>
  /** Answers whether it had a connection to cut. */
  cut(): Promise<boolean>
  reload(): Promise<void>
  /** The device does nothing for a while, and its connection is dead when it wakes up. */
  sleep(ms: number): Promise<void>
  /** Every message of the chat, from its beginning on. */
  read(chat: string): Promise<Row[]>
}

export type Change = 'delete' | 'react' | { edit: string }

export interface PickedFile {
  name: string
  mimeType: string
  buffer: Buffer
}

const ROWS_IN_SIGHT = 40

const isOnDisk = (page: Page, id: string): Promise<boolean> =>
  page.evaluate(
    (messageId) =>
      new Promise<boolean>((resolve) => {
        const opening = indexedDB.open('tremzorchat-files')
        opening.onsuccess = () => {
          const keys = opening.result.transaction('files').objectStore('files').getAllKeys()
          keys.onsuccess = () => {
            opening.result.close()
            resolve(keys.result.some((key) => (key as string[])[1] === messageId))
          }
        }
      }),
    id,
  )

/**
 * What is done for every text finds its elements by selectors: a search by role weighs each of thousands of rows.
 * @param name the person's, with a number for a further device
 */
export async function openDevice(world: World, name: string, shell: Shell): Promise<Device> {
  const { context, address } = await world.newProfile(shell)
  const note = (line: string) => appendFileSync(join(world.logs, `${name}.log`), `${line}\n`)
  const noteDeed = (deed: string) => note(`${new Date().toISOString()} --- ${deed}`)
  let id: string | undefined
  let fullJid = ''
  let comparing = false
  const fileIds = new Set<string>()

  await context.addInitScript(() => {
    // Sound and motion would take more of the machine than the texts do.
    const state = { motion: 'off', soundOnMessage: false, soundOnStart: false, systemSoundsEnabled: false }
    if (location.host && !localStorage.getItem('tremzorchat-settings'))
      localStorage.setItem('tremzorchat-settings', JSON.stringify({ state, version: 0 }))
    // So would fetching a line for every stanza, and the further arguments, which each line repeats.
    console.debug = () => {}
    for (const level of ['info', 'warn', 'error'] as const) {
      const write = console[level]
      console[level] = (line: unknown) => write(line)
    }
  })
  const openPage = async () => {
    const opened = await context.newPage()
    opened.setDefaultTimeout(180_000) // after a reload, a hanging server keeps everything waiting
    opened.on('pageerror', (error) => noteDeed(`uncaught ${error.stack}`))
    opened.on('console', (message) => {
      const line = message.text()
      note(line)
      id = /MARKER\|OMEMO_READY.*"deviceId":(\d+)/.exec(line)?.[1] ?? id
      for (const [, fileId] of (/files taken (.*)/.exec(line)?.[1] ?? '').matchAll(/"(m[^"]+)"/g)) fileIds.add(fileId!)
      fullJid = /online.*"jid":"([^"]+\/[^"]+)"/.exec(line)?.[1] ?? fullJid
    })
    const dialog = opened.locator('[role="dialog"]')
    // Only while nobody in a room may read does it ask by itself. Later a line tells who is new.
    const approve = dialog.getByRole('button', { name: 'Разрешить всем' })
    const newcomers = opened.getByRole('button', { name: 'Проверить участников' })
    // A text waits for a new device's confirmation, or for a server that hangs. It goes out by itself later.
    const held = dialog.filter({ has: opened.locator('.devices-of') }).getByRole('button', { name: 'Готово' })
    const press = (button: Locator) => button.click({ timeout: 5000 }).catch(() => {})
    const answer = async () => {
      if (await approve.isVisible()) await press(approve)
      else if (!comparing) await press((await held.isVisible()) ? held : newcomers)
    }
    await opened.addLocatorHandler(approve.or(held).or(newcomers).first(), answer, { noWaitAfter: true })
    await opened.goto(address)
    return opened
  }
  let page = await openPage()

  const inTurn = oneAtATime()
  const undisturbed: Device['undisturbed'] = (work) =>
    inTurn(() =>
      work(page).catch(async (error: unknown) => {
        await page.screenshot({ path: join(world.logs, `${name}.png`), timeout: 5000 }).catch(() => {})
        throw error
      }),
    )
  const inChat = <T>(chat: string, work: (page: Page) => Promise<T>): Promise<T> =>
    undisturbed(async () => {
      const region = page.locator(`section[aria-label="${chat}"]`)
      if (!(await region.isVisible())) {
        await page.locator('.chat-row-title', { hasText: chat }).click()
        await region.waitFor()
      }
      return work(page)
    })

  const type = async (text: string) => {
    const field = page.locator('[aria-label="Сообщение"]')
    const rows = await drawnRows(page, ROWS_IN_SIGHT)
    // A dialog that opens by itself takes the letters, or the key: the text is then not yet, or still, in the field.
    do {
      do await field.fill(text)
      while ((await field.inputValue()) !== text)
      await field.press('Enter')
    } while ((await field.inputValue()) !== '')
    noteDeed(`wrote ${text}`)
    return { at: Date.now(), rows }
  }
  const cut = () => world.space.control('cut', fullJid)

  return {
    name,
    person: name.replace(/\d+$/, ''),
    since: 0,
    id: () => id,
    undisturbed,
    compareFingerprints: (chat, work) =>
      inChat(chat, () => {
        comparing = true
        return work(page).finally(() => (comparing = false))
      }),
    write: (chat, text) => inChat(chat, () => type(text)),
    sendFile: (chat, file) =>
      inChat(chat, async () => {
        const rows = await drawnRows(page, ROWS_IN_SIGHT)
        const before = new Set(fileIds)
        const taken = () => [...fileIds].find((each) => !before.has(each))
        await page.locator('input[type=file]').setInputFiles(file)
        await page.locator('.composer-send').click()
        await until(`${name} sent a file`, () => taken() !== undefined)
        const fileId = taken()!
        noteDeed(`sent file ${fileId}`)
        await until(`${name} kept a file`, async () => world.witness.has(fileId) || (await isOnDisk(page, fileId)))
        return { at: Date.now(), rows, id: fileId }
      }),
    writeAndDie: (chat, text, afterMs) =>
      inChat(chat, async (killed) => {
        const tools = await context.newCDPSession(killed)
        const taken = await type(text)
        await pause(afterMs)
        const crash = killed.waitForEvent('crash')
        tools.send('Page.crash').catch(() => {}) // nobody is left to answer
        await crash
        noteDeed('killed')
        page = await openPage()
        await killed.close()
        return taken
      }),
    change: (chat, row, how) =>
      inChat(chat, async () => {
        const text = page.locator(`[data-msg-id="${row.id}"] .msg-text`)
        const quick = { timeout: 5000 }
        await text.evaluate(untilRowStands, ROW_STANDS_MS, quick).catch(() => {})
        const choose = async (action: string) => {
          await text.dispatchEvent('contextmenu', undefined, quick) // as by the menu's key: the mouse means what lay there
          await page.locator('[role="menuitem"]', { hasText: action }).first().click(quick)
        }
        try {
          if (how === 'react') {
            await text.click(quick)
            await page.locator('.quick-reactions button').first().click(quick)
            return true
          }
          await choose(how === 'delete' ? 'Удалить у всех' : 'Редактировать')
          if (how !== 'delete') await page.getByRole('dialog').getByRole('textbox').fill(how.edit, quick)
        } catch {
          await page.keyboard.press('Escape') // the row moved away under the mouse
          return false
        }
        noteDeed(`${how === 'delete' ? 'deletes' : 'edits'} ${row.text} ${row.id}`)
        await page.getByRole('button', { name: how === 'delete' ? 'Удалить' : 'Сохранить', exact: true }).click()
        return true
      }),
    sendAgain: (chat, row) =>
      inChat(chat, async () => {
        noteDeed(`sends again ${row.text}`)
        const mark = page.locator(`[data-msg-id="${row.id}"]`).getByRole('button', { name: 'Отправить снова' })
        await mark.click({ timeout: 5000 }).catch(() => {}) // a receipt may have come meanwhile
      }),
    async cut() {
      const hadLine = (await cut()) !== '0'
      if (hadLine) noteDeed('cut')
      return hadLine
    },
    reload: () =>
      undisturbed(async () => {
        noteDeed('reload')
        await page.reload()
      }),
    sleep: (ms) =>
      undisturbed(async () => {
        noteDeed('falls asleep')
        const tools = await context.newCDPSession(page)
        await tools.send('Debugger.enable')
        await tools.send('Debugger.pause')
        await pause(ms / 2) // so long the server writes into a connection that nobody reads
        await cut().catch(() => {}) // a server that is away has cut it already
        await pause(ms / 2)
        await tools.send('Debugger.disable') // this lets it go on
        await tools.detach()
        noteDeed('wakes up')
      }),
    read: (chat) => inChat(chat, readRows),
  }
}
