/*
 * Measures how fast the program catches up on 3,000 encrypted messages written while Anna was
 * away. Ten friends first exchange greetings with her, then write in turns while her program is
 * closed. Each run lets a bare client page through the same archive, then opens the program and
 * waits until its unread badges add up to all the texts. The medians of both become a ratio, and
 * the page's longest task gets a row of its own.
 */
import type { Page } from '@playwright/test'
import type { ChatMessage } from '@/core/session/chatMessage'
import { confirmDevices } from '../e2e/support/devices'
import { connectRaw } from '../e2e/support/rawClient'
import type { DeviceRef } from '@/crypto/worker/protocol'
import type { Person, Space } from '../space/server'
import { anna, annasAddress, type Desk, type Sitting } from './desk'
import { type Friend, makeFriend, readAnswer, startSession, write } from './friends'
import { chatRow, longestTaskSince, untilMarker, untilUncovered } from './probes'
import { longestTaskRow, median, type Row, RUNS } from './row'

const MESSAGES = 3000
const PAGE_SIZE = 60
/** Texts that a friend writes in a row, before the next one's turn. */
const BURST = 4
const writers = Array.from({ length: 10 }, (_, n) => ({ name: `writer${n}`, password: 'secret' }))
/**
 * 300 texts a writer. It has to be a multiple of BURST, here 75 bursts of 4, or goAway would write
 * past it and the totals wouldn't match.
 */
const EACH = MESSAGES / writers.length

interface Talk {
  friend: Friend
  device: DeviceRef
}

/** Anna talks with everybody and leaves. */
export async function leaveFriends({ space, run }: Sitting, people: readonly Person[]): Promise<Talk[]> {
  await space.addPeople([...people, anna])
  const talks = await Promise.all(
    people.map(async (person, place) => {
      const friend = await makeFriend(space, person, 1)
      return { name: person.name, friend, device: await startSession(friend, annasAddress, place) }
    }),
  )
  // Every greeting is read and answered, and the friend reads the answer, so each session has been
  // used both ways before the week begins.
  await run(async ({ page }) => {
    await untilUncovered(page)
    for (const { name, friend, device } of talks) {
      await write(friend, device, `Привет от ${name}`)
      await chatRow(page, name).click()
      await page.getByRole('log').getByText(`Привет от ${name}`).waitFor()
      await page.getByRole('textbox', { name: 'Сообщение' }).fill('Уезжаю на неделю')
      await page.keyboard.press('Enter')
      await confirmDevices(page)
      await readAnswer(friend, device)
    }
  })
  await run(({ page }) => untilMarker(page, 'MAM_CATCHUP_DONE')) // all of that is behind her
  return talks
}

/** Then they write. */
async function goAway(sitting: Sitting): Promise<void> {
  const talks = await leaveFriends(sitting, writers)
  // Ten writers with 4 texts each make rounds of 40, so the chats lie interleaved in the archive
  // instead of one after the other.
  for (let first = 1; first <= EACH; first += BURST)
    for (const { friend, device } of talks) {
      for (let n = first; n < first + BURST; n++)
        await write(friend, device, `Новость ${n}. ${'И ещё немного. '.repeat(n % 4)}`)
      await friend.raw.iq('get', '<ping xmlns="urn:xmpp:ping"/>') // the server has them
    }
}

/** Reads the week as a bare client does: page after page, without looking inside. */
async function readBare(space: Space): Promise<number> {
  const raw = await connectRaw(space, anna)
  const ask = (paging: string) => {
    raw.received.length = 0
    const set = `<set xmlns="http://jabber.org/protocol/rsm">${paging}</set>`
    return raw.iq('set', `<query xmlns="urn:xmpp:mam:2" queryid="q">${set}</query>`)
  }
  const lastOf = (answer: string) => /<last>([^<]+)/.exec(answer)![1]!
  // A page of zero messages brings just the count.
  const all = Number(/<count>(\d+)/.exec(await ask('<max>0</max>'))![1])
  // Finds where the week begins: with 3,020 in the archive it asks for the first 20 and keeps the
  // id of the last. It needs at least one older message, which the greetings supply.
  let last = lastOf(await ask(`<max>${all - MESSAGES}</max>`))
  // The two questions above only find the place, so they aren't timed.
  const started = performance.now()
  // 50 pages of 60, strictly one after another, because each question needs the last id of the
  // answer before.
  for (let page = 0; page < MESSAGES / PAGE_SIZE; page++)
    last = lastOf(await ask(`<max>${PAGE_SIZE}</max><after>${last}</after>`))
  const time = performance.now() - started
  raw.close()
  return time
}

/** From the first question to the archive until the list of chats counts so many unread texts. */
export async function timeUntilCounted(page: Page, texts: number): Promise<{ time: number; started: number }> {
  const started = await untilMarker(page, 'MAM_CATCHUP_START')
  // Runs in the page and can't use variables from here, so the number comes as an argument. Ten
  // badges of 300 give 3,000; the sum must match exactly.
  const allAreCounted = (all: number) =>
    [...document.querySelectorAll('.chat-row .ui-badge')]
      .map(({ ariaLabel }) => Number(ariaLabel!.replaceAll(/\D/g, '')))
      .reduce((sum, unread) => sum + unread, 0) === all
  await page.waitForFunction(allAreCounted, texts, { polling: 50, timeout: 120_000 })
  return { time: (await page.evaluate(() => probes.painted())) - started, started }
}

async function comeBack({ space, files, run }: Sitting) {
  const bare = await readBare(space)
  const figures = await run(async ({ page }) => {
    const { time, started } = await timeUntilCounted(page, MESSAGES)
    await page.waitForTimeout(1500) // storing them is part of it
    return { time, longestTask: await longestTaskSince(page, started) }
  })
  // Looks into the stored history too, since badges alone don't prove that the texts were
  // decrypted and kept. The prefix leaves out the greetings.
  const { chats } = files.historyGetAll(annasAddress) as { chats: Record<string, ChatMessage[]> }
  const opened = Object.values(chats)
    .flat()
    .filter(({ encrypted, body }) => encrypted && body.startsWith('Новость'))
  if (opened.length !== MESSAGES) throw new Error(`${opened.length} of ${MESSAGES} texts were opened and stored`)
  return { bare, ...figures }
}

/** Comes back after a week of other people's texts. */
export async function weekAway(desk: Desk): Promise<Row[]> {
  // The week is written once; the five measurements all start from what prepare gives back.
  const away = await desk.prepare(goAway)
  const runs = []
  for (let run = 0; run < RUNS; run++) runs.push(await away.measure(comeBack))
  const [time, bare] = [median(runs.map((run) => run.time)), median(runs.map((run) => run.bare))]
  // Texts a second from milliseconds: 6,000 ms for 3,000 texts is 500.
  const rate = (ms: number) => Math.round((MESSAGES / ms) * 1000)
  return [
    {
      what: 'comes back after a week: 3,000 encrypted messages are fetched, opened and shown',
      beside: 'a bare client that reads the same pages',
      measured: `${(bare / time).toFixed(2)} of its rate (${rate(time)} / ${rate(bare)} a second)`,
      goal: 'at least 0.5',
      reached: bare / time >= 0.5,
    },
    longestTaskRow(
      'the longest task of the page meanwhile',
      runs.map((run) => run.longestTask),
      100,
    ),
  ]
}
