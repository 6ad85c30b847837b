/*
 * Measures how much longer the return after a month takes when each of 600 texts carries five
 * reactions. A friend writes everything while the program is away, once with reactions and once
 * without, and both states are then opened in turns. After each run the stored history is read, so
 * that a run that lost texts or reactions fails and doesn't pass for a quick one.
 */
import type { ChatMessage } from '@/core/session/chatMessage'
import { annasAddress, type Desk, type Sitting } from './desk'
import { react, write } from './friends'
import { ratioRow, type Row, RUNS } from './row'
import { leaveFriends, timeUntilCounted } from './weekAway'

const TEXTS = 600
const HEARTS = ['❤️', '🔥', '👍', '😂', '🪐']
const friend = { name: 'writer', password: 'secret' }

/** Her friend writes for a month, and may react to each text, one emoji after the other. */
const goAway = (hearts: readonly string[]) => async (sitting: Sitting) => {
  const [talk] = await leaveFriends(sitting, [friend])
  const { friend: writer, device } = talk!
  for (let n = 1; n <= TEXTS; n++) {
    const id = await write(writer, device, `Новость ${n}`)
    // A reaction message carries the sender's full set and replaces the one before, so the slices
    // grow from one emoji to five. An empty list sends nothing.
    for (const count of hearts.keys()) await react(writer, device, id, hearts.slice(0, count + 1))
    // The server handles a connection's messages in order, so its answer means that the 20 texts
    // before have arrived. As 600 is a multiple of 20, the last ping covers the end too.
    if (n % 20 === 0) await writer.raw.iq('get', '<ping xmlns="urn:xmpp:ping"/>') // the server has them
  }
}

async function comeBack({ files, run }: Sitting): Promise<{ time: number; hearts: number }> {
  const time = await run(async ({ page }) => {
    const { time } = await timeUntilCounted(page, TEXTS)
    // This pause lies outside the measured time, which was taken above.
    await page.waitForTimeout(1500) // the last ones are stored
    return time
  })
  const { chats } = files.historyGetAll(annasAddress) as { chats: Record<string, ChatMessage[]> }
  const texts = Object.values(chats)
    .flat()
    .filter(({ body }) => body.startsWith('Новость'))
  if (texts.length !== TEXTS) throw new Error(`${texts.length} of ${TEXTS} texts were opened and stored`)
  return { time, hearts: texts.flatMap(({ reactions = {} }) => Object.keys(reactions)).length }
}

/** Comes back after a month, with hearts and without. */
export async function manyHearts(desk: Desk): Promise<Row[]> {
  const [loved, plain] = [await desk.prepare(goAway(HEARTS)), await desk.prepare(goAway([]))]
  const [long, short]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    const { time, hearts } = await loved.measure(comeBack)
    // 600 texts with five emoji each make 3,000.
    if (hearts !== TEXTS * HEARTS.length) throw new Error(`${hearts} hearts came`)
    long.push(time)
    short.push((await plain.measure(comeBack)).time)
  }
  const what = 'comes back after a month in which each text has five hearts: until all of it is there'
  return [ratioRow({ what, beside: 'the same texts without', unit: 'ms', most: 1.2 }, long, short)]
}
