import { domain } from '../space/server'
import { conversation, type Desk } from './desk'
import { ratioRow, type Row } from './row'

const RUNS = 5
const CHATS = 300
const MESSAGES = 20_000

async function startUp(desk: Desk, folder: string): Promise<number> {
  const { page, close } = await desk.open(folder)
  const time = await page.evaluate(async (rows) => {
    while (document.querySelectorAll('.chat-row').length < rows) await new Promise(requestAnimationFrame)
    return performance.now()
  }, CHATS)
  await close()
  return time
}

/** The program of somebody with hundreds of chats. */
export async function manyChats(desk: Desk): Promise<Row[]> {
  const people = Array.from({ length: CHATS }, (_, n) => `friend${n}@${domain}`)
  for (const jid of people) await desk.raw.iq('set', `<query xmlns="jabber:iq:roster"><item jid="${jid}"/></query>`)
  const full = desk.folderWith(Object.fromEntries(people.map((jid) => [jid, conversation(jid, MESSAGES / CHATS)])))
  const empty = desk.folderWith({})
  const [long, short]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    long.push(await startUp(desk, full))
    short.push(await startUp(desk, empty))
  }
  const what = 'starts the program with 300 chats and 20,000 stored messages, until the chats stand there'
  return [ratioRow({ what, beside: 'the same contacts without history', unit: 'ms', most: 1.5 }, long, short)]
}
