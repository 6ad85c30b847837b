import { gzipSync } from 'node:zlib'
import { enterAccount } from '../e2e/support/signIn'
import { createWorld } from '../soak/world'
import { limitRow, type Row } from './row'

/** What a new visitor must load, compressed and without sounds. */
export async function firstVisit(): Promise<Row[]> {
  const world = await createWorld()
  try {
    const person = { name: 'nova', password: 'secret' }
    await world.space.addPeople([person, { name: 'friend', password: 'secret' }])
    const page = await (await world.newProfile()).newPage()
    const sizes: Promise<number>[] = []
    page.on('response', (response) => {
      const isOurs = response.url().startsWith(world.address) && !/\.(mp3|ogg|wav)/.test(response.url())
      if (isOurs)
        sizes.push(
          response.body().then(
            (body) => gzipSync(body).length,
            () => 0,
          ),
        )
    })
    const loaded = async () => (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0) / 1000
    await page.goto(world.address)
    await page.getByLabel('Логин').waitFor()
    const beforeLogin = await loaded()
    await enterAccount(page, person)
    await page.locator('.chat-row').first().waitFor()
    return [
      limitRow('opens the program for the first time: loaded before the login form', beforeLogin, 'KB', 300),
      limitRow('the same before the chat list', await loaded(), 'KB', 500),
    ]
  } finally {
    await world.end()
  }
}
