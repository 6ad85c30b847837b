import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from '@playwright/test'
import { listen } from '../devshell/pageServer'
import { shellMembers } from '../devshell/members'
import { type DevShell, startDevShell } from '../devshell/server'
import { launchOptions } from '../e2e/support/browser'
import { connectRaw, type RawClient } from '../e2e/support/rawClient'
import { signIn } from '../e2e/support/signIn'
import { agedKeys } from './friends'
import { portBlocks } from '../space/portBlocks'
import { domain, namesForBrowser, type Person, startSpace, type Space } from '../space/server'

const anna = { name: 'anna', password: 'secret' }
export const annasAddress = `${anna.name}@${domain}`

/** The desktop program of somebody who has used it before. */
export interface Desk {
  space: Space
  anna: Person
  /** Her other program, which sees bare XML. */
  raw: RawClient
  /** A folder of the shell with these conversations, by the other person's address. */
  folderWith(chats: Record<string, object[]>): string
  /** Starts the program on a copy of the folder, in a fresh browser profile. */
  open: (folder: string) => Promise<{ page: Page; shell: DevShell; close: () => Promise<void> }>
  end(): Promise<void>
}

export async function createDesk(): Promise<Desk> {
  const home = mkdtempSync(join(tmpdir(), 'bench-'))
  const claim = await listen((_request, response) => response.end(), portBlocks())
  const space = await startSpace({ folder: join(home, 'space'), port: claim.port + 1, forTests: true })
  const { args, ...options } = launchOptions()
  const browser: Browser = await chromium.launch({
    ...options,
    args: [
      ...args,
      '--js-flags=--expose-gc',
      '--enable-precise-memory-info',
      ...namesForBrowser(space.port, { outside: 'cut off' }),
    ],
  })
  const network = { spacePort: space.port, outside: 'cut off' } as const
  let folders = 0

  const open: Desk['open'] = async (folder) => {
    const copy = join(home, `run${++folders}`)
    cpSync(folder, copy, { recursive: true })
    const shell = await startDevShell({ folder: copy, ports: [claim.port + 6], network })
    const context = await browser.newContext({ locale: 'ru-RU', viewport: { width: 1280, height: 800 } })
    const page = await context.newPage()
    await page.goto(shell.address, { waitUntil: 'commit' })
    return {
      page,
      shell,
      async close() {
        await context.close()
        await shell.stop()
        rmSync(copy, { recursive: true, force: true })
      },
    }
  }

  await space.addPeople([anna])
  const signedIn = join(home, 'signed in')
  const shell = await startDevShell({ folder: signedIn, ports: [claim.port + 6], network })
  const context = await browser.newContext({ locale: 'ru-RU' })
  const page = await context.newPage()
  await page.goto(shell.address)
  const ready = page.waitForEvent('console', (line) => line.text().includes('MARKER|OMEMO_READY'))
  await signIn(page, anna)
  await ready
  await page.waitForTimeout(3000) // the keys are published once more a little later
  await shell.flush()
  await context.close()
  await shell.stop()

  const { omemoLoad, omemoSave } = shellMembers(signedIn, network, () => {})
  const { snapshot } = omemoLoad(annasAddress) as { snapshot: Record<string, unknown> }
  omemoSave(annasAddress, await agedKeys(snapshot))

  return {
    space,
    anna,
    raw: await connectRaw(space, anna),
    folderWith(chats) {
      const folder = join(home, `folder${++folders}`)
      cpSync(signedIn, folder, { recursive: true })
      const { historyPut } = shellMembers(folder, network, () => {})
      for (const [peer, messages] of Object.entries(chats))
        historyPut(annasAddress, [annasAddress, peer].toSorted().join('|'), messages)
      return folder
    },
    open,
    async end() {
      await browser.close()
      await space.stop()
      await claim.stop()
      rmSync(home, { recursive: true, force: true })
    },
  }
}

/** An ordinary conversation, a text a minute, up to a minute ago. */
export function conversation(peer: string, length: number): object[] {
  const end = Date.now() - 60_000
  return Array.from({ length }, (_, n) => {
    const mine = n % 3 === 0
    return {
      id: `${peer}-${n}`,
      from: mine ? annasAddress : peer,
      to: mine ? peer : annasAddress,
      body: `Запись номер ${n}. ${'О погоде и о делах. '.repeat(n % 5)}`,
      ts: end - (length - n) * 60_000,
      mine,
      mediaKind: 'text',
      encrypted: true,
      ...(mine ? { receipt: 'displayed' } : { authenticatedSender: peer }),
    }
  })
}
