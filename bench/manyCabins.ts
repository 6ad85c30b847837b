/*
 * Measures whether 40 group rooms among the bookmarks delay the chat list when the program starts.
 * One account gets its chats, and a second state is made from it by adding the rooms over a raw
 * connection, so the rooms are the intended difference. Both are then started in turns with the
 * timer from the bench of many chats.
 */
import { randomUUID } from 'node:crypto'
import { connectRaw } from '../e2e/support/rawClient'
import { domain } from '../space/server'
import { anna, type Desk, type Sitting } from './desk'
import { startUp } from './manyChats'
import { untilUncovered } from './probes'
import { ratioRow, type Row, RUNS } from './row'
import { NEWEST_TEXT, storeChats } from './storedChats'

const CABINS = 40
/**
 * 40 friends with 20 messages each, 800 in all.
 */
const CHATS = Object.fromEntries(Array.from({ length: 40 }, (_, n) => [`friend${n}`, 20]))

const CLOSED = [
  ['FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'],
  ['muc#roomconfig_persistentroom', '1'],
  ['muc#roomconfig_publicroom', '0'],
  ['muc#roomconfig_membersonly', '1'],
]
  .map(([name, value]) => `<field var="${name}"><value>${value}</value></field>`)
  .join('')

/** Anna's own, and among her bookmarks. Her program sees them all once. */
async function addCabins({ space, run }: Sitting): Promise<void> {
  const raw = await connectRaw(space, anna)
  const rooms = Array.from({ length: CABINS }, () => `music-${randomUUID()}@groups.${domain}`)
  for (const room of rooms) {
    // Entering a room that doesn't exist creates it, locked until its owner submits the
    // configuration. The form below therefore has to follow for the same address.
    raw.send(`<presence xmlns="jabber:client" to="${room}/anna"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
    const form = `<x xmlns="jabber:x:data" type="submit">${CLOSED}</x>`
    await raw.iq('set', `<query xmlns="http://jabber.org/protocol/muc#owner">${form}</query>`, room)
  }
  // Setting private storage replaces the whole element, so all the bookmarks go in one request.
  // One request for each room would leave just the last.
  const bookmarks = rooms.map((room) => `<conference jid="${room}" name="Каюта" autojoin="true"/>`).join('')
  await raw.iq(
    'set',
    `<query xmlns="jabber:iq:private"><storage xmlns="storage:bookmarks">${bookmarks}</storage></query>`,
  )
  raw.close()
  await run(async ({ page }) => {
    await untilUncovered(page)
    await page.getByRole('button', { name: 'Шаттл', exact: true }).click()
    // Counted from 0, so this is the fortieth row: the run doesn't end before all the cabins are
    // listed.
    await page
      .locator('.cabin-row')
      .nth(CABINS - 1)
      .waitFor()
  })
}

/** Whoever has many cabins doesn't wait longer for his chats. */
export async function manyCabins(desk: Desk): Promise<Row[]> {
  const without = await desk.prepare((sitting) => storeChats(sitting, CHATS))
  const withCabins = await without.prepare(addCabins)
  const [many, none]: [number[], number[]] = [[], []]
  const chats = Object.keys(CHATS).length
  for (let run = 0; run < RUNS; run++) {
    many.push(await startUp(withCabins, chats, NEWEST_TEXT))
    none.push(await startUp(without, chats, NEWEST_TEXT))
  }
  const what = 'signs in with 40 cabins, until the rows of the chats stand'
  return [ratioRow({ what, beside: 'the same account without', unit: 'ms', most: 1.2 }, many, none)]
}
