import type { RawClient } from '../e2e/support/rawClient'
import { annasAddress, type Desk } from './desk'
import { makeFriend, writeTo } from './friends'
import { limitRow, median, type Row } from './row'

const RUNS = 5
const FRIENDS = 10
const MESSAGES = 3000

/** Reads the archive as a bare client does: page after page, without looking inside. */
async function readBare(raw: RawClient): Promise<number> {
  const started = performance.now()
  for (let after = '', complete = false; !complete;) {
    const set = `<set xmlns="http://jabber.org/protocol/rsm"><max>60</max>${after && `<after>${after}</after>`}</set>`
    const answer = await raw.iq('set', `<query xmlns="urn:xmpp:mam:2" queryid="q">${set}</query>`)
    after = /<last>([^<]+)/.exec(answer)?.[1] ?? ''
    complete = !after || /complete=['"]true/.test(answer)
  }
  raw.received.length = 0
  return performance.now() - started
}

/** Comes back after a week of other people's texts. */
export async function weekAway(desk: Desk): Promise<Row[]> {
  const people = Array.from({ length: FRIENDS }, (_, n) => ({ name: `writer${n}`, password: 'secret' }))
  await desk.space.addPeople([...people, desk.anna])
  const folder = desk.folderWith({})
  for (const person of people) {
    const friend = await makeFriend(desk.space, person, 1)
    await writeTo(friend, annasAddress, MESSAGES / FRIENDS)
    friend.raw.close()
  }
  const times: number[] = []
  const bare: number[] = []
  let longest = 0
  for (let run = 0; run < RUNS; run++) {
    bare.push(await readBare(desk.raw))
    const { page, close } = await desk.open(folder)
    await page.evaluate(() => {
      const tasks: number[] = []
      Object.assign(window, { tasks })
      new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({
        entryTypes: ['longtask'],
      })
    })
    const marker = (text: string) =>
      page.waitForEvent('console', { predicate: (line) => line.text().includes(text), timeout: 300_000 })
    const done = marker('MAM_CATCHUP_DONE')
    await marker('MAM_CATCHUP_START')
    const started = performance.now()
    await done
    times.push(performance.now() - started)
    longest = Math.max(longest, ...(await page.evaluate(() => (window as unknown as { tasks: number[] }).tasks)))
    await close()
  }
  const [time, bareTime] = [median(times), median(bare)]
  const rate = (ms: number) => `${Math.round((MESSAGES / ms) * 1000)}`
  return [
    {
      what: `comes back after a week: ${MESSAGES} archived encrypted messages`,
      beside: 'a bare client that reads the same pages',
      measured: `${(bareTime / time).toFixed(2)} of its rate (${rate(time)} / ${rate(bareTime)} a second)`,
      goal: 'at least 0.5',
      reached: bareTime / time >= 0.5,
    },
    limitRow('longest task of the page meanwhile', longest, 'ms', 100),
  ]
}
