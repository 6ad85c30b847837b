import { gzipSync } from 'node:zlib'
import { signIn } from '../e2e/support/signIn'
import { createWorld, type World } from '../soak/world'
import { limitRow, median, type Row, RUNS } from './row'

/** Kilobytes asked for by the time the form and the list stand there, with their typefaces. */
async function visit(world: World, name: string): Promise<{ form: number; list: number }> {
  const person = { name, password: 'secret' }
  await world.space.addPeople([person, { name: 'friend', password: 'secret' }])
  const { context: profile, address } = await world.newProfile('web')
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
  await page.goto(address, { waitUntil: 'commit' })
  await page.waitForFunction(() => document.querySelector('input[type="password"]'))
  const form = await loaded()
  await signIn(page, person)
  await page.locator('.chat-row', { hasText: 'friend' }).waitFor()
  await page.locator('.boot-cover').waitFor({ state: 'detached' })
  const list = await loaded()
  await profile.close()
  return { form, list }
}

/** What a new visitor of the web page must load, compressed and without sounds. */
export async function firstVisit(): Promise<Row[]> {
  const world = await createWorld('bench-first-visit')
  try {
    const runs = []
    for (let run = 0; run < RUNS; run++) runs.push(await visit(world, `nova${run}`))
    const what = 'opens the program for the first time: all that is asked for before the login form, compressed'
    return [
      limitRow(what, median(runs.map(({ form }) => form)), 'KB', 300),
      limitRow('the same before the chat list', median(runs.map(({ list }) => list)), 'KB', 500),
    ]
  } finally {
    await world.end()
  }
}
