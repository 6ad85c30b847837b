import { gzipSync } from 'node:zlib'
import type { Page } from '@playwright/test'
import { listen } from '../devshell/pageServer'
import { signIn } from '../e2e/support/signIn'
import { createWorld, type World } from '../soak/world'
import { portBlocks } from '../space/portBlocks'
import { installProbes, stopLocatingErrors } from './probes'
import { limitRow, median, ratioRow, type Row, RUNS } from './row'

/** The browser is busy with a new tab for a while, and whatever opens in it then comes late. */
const TAB_SETTLES_MS = 700

declare global {
  var formStands: Promise<number>
  var chatsCanBePressed: Promise<number>
}

/** Runs in a page before its own script. */
function watchForm(): void {
  globalThis.formStands = probes.paintedWith(() => document.querySelector('input[type="password"]') !== null)
}

/** Milliseconds from the address to the field for the password, in a page of its own. */
async function opened(page: Page, address: string): Promise<number> {
  await page.addInitScript(installProbes)
  await page.addInitScript(watchForm)
  await stopLocatingErrors(page)
  await page.waitForTimeout(TAB_SETTLES_MS)
  await page.goto(address, { waitUntil: 'commit' })
  return page.evaluate(() => formStands)
}

/** Runs in the page: from Enter until a press on a chat would reach it. */
function watchChats(): void {
  const isOnTop = () => {
    const row = document.querySelector('.chat-row:not(.saved)')
    const { left, top, width, height } = row?.getBoundingClientRect() ?? new DOMRect()
    return Boolean(row?.contains(document.elementFromPoint(left + width / 2, top + height / 2)))
  }
  globalThis.chatsCanBePressed = new Promise((resolve) => {
    const begin = ({ timeStamp }: Event) => resolve(probes.paintedWith(isOnTop).then((painted) => painted - timeStamp))
    addEventListener('click', begin, { capture: true, once: true })
  })
}

/** Kilobytes asked for by the time the form and the list stand there, with their typefaces, and how long that takes. */
async function visit(world: World, bareForm: string, name: string) {
  const person = { name, password: 'secret' }
  await world.space.addPeople([person, { name: 'friend', password: 'secret' }])
  const { context: profile, address } = await world.newProfile('web')
  const openBareForm = async () => {
    const other = await profile.newPage()
    const time = await opened(other, bareForm)
    await other.close()
    return time
  }
  await openBareForm() // a browser takes longer for its first page than for any other
  const bareTime = await openBareForm()
  const page = await profile.newPage()
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  const asked = new Set<string>()
  profile.on('request', (request) => asked.add(request.url()))
  const loaded = async () => {
    await page.evaluate(() => document.fonts.ready.then(() => {}))
    const files = [...asked].filter((url) => url.startsWith(address) && !url.endsWith('.mp3'))
    const sizes = await Promise.all(files.map(async (url) => gzipSync(await (await fetch(url)).arrayBuffer()).length))
    return sizes.reduce((sum, size) => sum + size, 0) / 1000
  }
  const formTime = await opened(page, address)
  const form = await loaded()
  await page.evaluate(watchChats)
  await signIn(page, person)
  const signInTime = await page.evaluate(() => chatsCanBePressed)
  await page.locator('.chat-row', { hasText: 'friend' }).waitFor()
  await page.locator('.boot-cover').waitFor({ state: 'detached' })
  const list = await loaded()
  await profile.close()
  return { form, list, formTime, bareTime, signInTime }
}

/** What a new visitor of the web page must load, compressed and without sounds. */
export async function firstVisit(): Promise<Row[]> {
  const world = await createWorld('bench-first-visit')
  const bareForm = await listen((_request, response) => {
    response.setHeader('content-type', 'text/html').end('<input type="password">')
  }, portBlocks())
  try {
    const runs: Awaited<ReturnType<typeof visit>>[] = []
    for (let run = 0; run < RUNS; run++)
      runs.push(await visit(world, `http://localhost:${bareForm.port}/`, `nova${run}`))
    const what = 'opens the program for the first time: all that is asked for before the login form, compressed'
    return [
      limitRow(what, median(runs.map(({ form }) => form)), 'KB', 300),
      limitRow('the same before the chat list', median(runs.map(({ list }) => list)), 'KB', 500),
      ratioRow(
        {
          what: 'opens it until the login form stands',
          beside: 'an empty page with one password field',
          unit: 'ms',
          most: 4,
        },
        runs.map(({ formTime }) => formTime),
        runs.map(({ bareTime }) => bareTime),
      ),
      limitRow(
        'signs in: from the press until a chat can be pressed',
        median(runs.map(({ signInTime }) => signInTime)) / 1000,
        's',
        3.5,
      ),
    ]
  } finally {
    await bareForm.stop()
    await world.end()
  }
}
