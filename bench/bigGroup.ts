/*
 * Compares how long a text takes from Enter to the socket in a group of 25 members and in a group
 * of one, each member having two devices. startGroup creates a group through the interface, lets
 * its members join over raw connections and sends a first text; sendTime then times one text by
 * wrapping the page's WebSocket send. Both groups live in the same program and are written to in
 * turns, so a slow spell of the machine touches both series.
 */
import type { Page } from '@playwright/test'
import { domain, type Person, type Space } from '../space/server'
import { anna, type Desk } from './desk'
import { makeFriend } from './friends'
import { chatRow, untilUncovered } from './probes'
import { ratioRow, type Row, RUNS } from './row'

interface Group {
  name: string
  members: Person[]
  devicesEach: number
}

const people = Array.from({ length: 26 }, (_, n) => ({ name: `member${n}`, password: 'secret' }))
/**
 * The first of the 26 people is left to the small group, which makes 25 × 2 = 50 devices here
 * against 2 there.
 */
const large: Group = { name: 'большая', members: people.slice(1), devicesEach: 2 }
export const member = people[0]!
export const smallGroup: Group = { name: 'малая', members: [member], devicesEach: 2 }
/** For the room's echo and all that is stored after a text. */
const BETWEEN_TEXTS_MS = 400

/** From Enter until the encrypted text is written to the socket. */
export async function sendTime(page: Page, { name, members, devicesEach }: Group): Promise<number> {
  await chatRow(page, name).click()
  const field = page.getByRole('region', { name }).getByRole('textbox', { name: 'Сообщение' })
  await field.fill('Новость для всех')
  await page.waitForTimeout(BETWEEN_TEXTS_MS)
  // The promise is wrapped in an object because evaluateHandle waits for a promise that is
  // returned bare, and Enter would then not be pressed.
  const watch = await page.evaluateHandle(() => ({
    sent: new Promise<{ time: number; keys: number }>((resolve) => {
      let pressed = 0
      // The event's timestamp shares its clock with performance.now(), so the time a key press
      // waits for a busy main thread counts too.
      addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), { capture: true, once: true })
      const send = Reflect.get(WebSocket.prototype, 'send')
      WebSocket.prototype.send = function (data) {
        send.call(this, data)
        // Other sockets, binary data and stanzas without a payload go out as usual and leave the
        // watch running.
        if (!this.url.includes(`xmpp`) || typeof data !== 'string' || !data.includes('<payload')) return
        // The former send is put back before the next round, or each text would add another
        // wrapper around the last.
        WebSocket.prototype.send = send
        // Splitting gives one piece more than there are keys: two keys make three pieces, hence
        // the minus one.
        resolve({ time: performance.now() - pressed, keys: data.split('<key ').length - 1 })
      }
    }),
  }))
  await page.keyboard.press('Enter')
  const { time, keys } = await watch.evaluate(({ sent }) => sent)
  // A text that leaves devices out would look fast, so the large group needs at least 50 keys.
  // More are accepted.
  if (keys < members.length * devicesEach) throw new Error(`The text to "${name}" had keys for ${keys} devices only`)
  return time
}

export async function startGroup(space: Space, page: Page, group: Group): Promise<void> {
  const { name, members, devicesEach } = group
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await page.getByRole('region', { name }).waitFor()
  await chatRow(page, 'Избранное').click() // she is asked once, when all are there
  for (const person of members) {
    const { raw } = await makeFriend(space, person, devicesEach)
    raw.send(
      `<presence xmlns="jabber:client" to="${name}@groups.${domain}/${person.name}"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
    )
    // A room sends its subject at the end of joining, so this member is inside before the next one
    // starts.
    await raw.receives(/<subject/)
  }
  await chatRow(page, name).click()
  await page.getByRole('button', { name: 'Разрешить всем' }).click()
  await sendTime(page, group) // the first text starts the sessions
}

/** Writes to a large group and to a small one, in turns. */
export const bigGroup = (desk: Desk): Promise<Row[]> =>
  desk.measure(async ({ space, run }) => {
    await space.addPeople([...people, anna])
    return run(async ({ page }) => {
      await untilUncovered(page)
      for (const group of [large, smallGroup]) await startGroup(space, page, group)
      const [many, few]: [number[], number[]] = [[], []]
      for (let round = 0; round < 2 * RUNS; round++) {
        many.push(await sendTime(page, large))
        few.push(await sendTime(page, smallGroup))
      }
      const what = 'writes to a group whose members have 50 devices: Enter until the text is on the wire'
      return [ratioRow({ what, beside: 'a group with 2 devices', unit: 'ms', most: 3 }, many, few)]
    })
  })
