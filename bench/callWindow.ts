/*
 * Calls a second person again and again and measures what this costs the caller: the way from the
 * press to the other's card, main-thread time with the call as a card and as a bar, processor time
 * of the browser, and frames while the window is hidden. withBoris supplies the other side as a
 * web page, talk drives both pages through the rounds and then through one call with a camera, and
 * callWindow turns the figures into rows. Texts, the chat without a call and the sky without a
 * call are measured in the same rounds as yardsticks.
 */
import { chromium, type Page } from '@playwright/test'
import { listen, pageFiles } from '../devshell/pageServer'
import { launchOptions } from '../e2e/support/browser'
import { confirmDevices } from '../e2e/support/devices'
import { signIn } from '../e2e/support/signIn'
import { portBlocks } from '../space/portBlocks'
import { namesForBrowser, type Space } from '../space/server'
import { anna, type Desk, type Program } from './desk'
import { letHum } from './humming'
import { countAskedFrames, workOf } from './idle'
import { BARE_CANVAS, bareCanvas, chatRow, costAtRest, installProbes, untilMarker, untilUncovered } from './probes'
import { extraRow, noneRow, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 1500
const LOOKS = 20
export const boris = { name: 'boris', password: 'secret' }

/** From a press here until the other side has painted what it leads to; both pages read the same clock. */
async function wayOf(here: Page, there: Page, press: () => Promise<void>, place: string, words: string) {
  // Started before the press and left unawaited, so that the other page is already watching when
  // the change arrives.
  const seen = there.evaluate(
    async ([selector, text]) => {
      const isThere = () => [...document.querySelectorAll(selector)].some((each) => each.textContent.includes(text))
      // Each page counts from its own start, and adding timeOrigin brings both onto one scale:
      // 1000 + 250 there less 900 + 300 here is a way of 50 ms.
      return performance.timeOrigin + (await probes.paintedWith(isThere))
    },
    [place, words] as const,
  )
  const watch = await here.evaluateHandle(() => ({
    pressed: new Promise<number>((resolve) => {
      // Texts go out by Enter and calls by a click, so both are listened for. The first one
      // settles the promise, and a later one changes nothing.
      for (const type of ['keydown', 'click'])
        addEventListener(type, ({ timeStamp }) => resolve(performance.timeOrigin + timeStamp), {
          capture: true,
          once: true,
        })
    }),
  }))
  await press()
  return (await seen) - (await watch.evaluate(({ pressed }) => pressed))
}

/** Calls Boris again and again; between the calls the same screens stand without one. */
async function talk({ page: here, shell }: Program, there: Page, bare: Page) {
  await Promise.all([here, there].map(untilUncovered))
  await Promise.all([here, there].map(letHum))
  await chatRow(there, anna.name).click()
  await here.evaluate(countAskedFrames)
  const work = await workOf(here)
  const rest = () => here.waitForTimeout(SPAN_MS)
  // Takes two spans, 3 s in all, of which the second is measured. The pointer moves to the corner
  // so that it doesn't stay over the button just pressed.
  const workAtRest = async () => {
    await here.mouse.move(0, 0)
    await rest() // what was pressed has settled
    return work(rest)
  }
  const press = (name: string) => here.getByRole('button', { name, exact: true }).click()
  const write = async (text: string) => {
    await here.getByRole('textbox', { name: 'Сообщение' }).fill(text)
    return wayOf(here, there, () => here.keyboard.press('Enter'), '[data-msg-key]', text)
  }

  // Makes a new array at each call; one shared array would mix all the series.
  const none = (): number[] => []
  const figures = { texts: none(), calls: none(), chat: none(), bar: none(), sky: none(), card: none(), hidden: 0 }
  const costs = { ours: none(), bare: none(), video: none(), afterLooks: none() }
  const [ours, theirs] = [await costAtRest(here), await costAtRest(bare)]
  await chatRow(here, boris.name).click()
  await here.getByRole('textbox', { name: 'Сообщение' }).fill('Привет')
  await here.keyboard.press('Enter')
  await confirmDevices(here)
  await there.locator('[data-msg-key]').waitFor() // from then on the session is an ordinary one
  for (let run = 0; run < RUNS; run++) {
    // The number makes each text different. wayOf searches all messages on the other page, and a
    // repeated text would be found there at once.
    figures.texts.push(await write(`Звоню в ${run + 1}-й раз`))
    figures.chat.push(await workAtRest())
    figures.calls.push(await wayOf(here, there, () => press('Позвонить'), '.call-card', 'Входящий звонок'))
    await there.getByRole('button', { name: 'Ответить', exact: true }).click()
    await here.locator('.call-people').waitFor()
    await press('В чат – звонок продолжается')
    figures.bar.push(await workAtRest())

    // The card is measured over the same screen on which the sky is measured after hanging up, so
    // the call is what sets the two figures apart.
    await here.getByRole('button', { name: 'Шаттл' }).click() // where a sky moves
    await press('Развернуть звонок')
    figures.card.push(await workAtRest())
    // Both are taken at the same time, so that other load on the machine falls on both.
    const [cost, least] = await Promise.all([ours(), theirs()])
    costs.ours.push(cost)
    costs.bare.push(least)
    shell.tell('windowMode', 'hidden')
    await here.waitForTimeout(100) // the frame under way
    const before = await here.evaluate(() => framesSoFar)
    await rest()
    // Added up over all rounds instead of taking a median, so a single frame in one round still
    // shows in the result.
    figures.hidden += (await here.evaluate(() => framesSoFar)) - before
    shell.tell('windowMode', 'shown')

    await press('Положить трубку')
    // The card has to be gone first, or its last work would count as that of the sky.
    await here.locator('.call-card').waitFor({ state: 'detached' })
    figures.sky.push(await workAtRest())
    // The next round begins with a text and the chat at rest, so it needs this chat open again.
    await press('Чаты')
    await chatRow(here, boris.name).click()
  }

  await press('Позвонить')
  await there.getByRole('button', { name: 'Ответить', exact: true }).click()
  await here.locator('.call-card', { hasText: 'На линии' }).waitFor()
  await there.locator('.call-card', { hasText: 'На линии' }).waitFor()
  await there.getByRole('button', { name: 'Включить камеру', exact: true }).click()
  await here.locator('.call-card', { hasText: 'Видеозвонок · На линии' }).waitFor()
  // The first pass measures and then switches 20 times between chat and card; the second only
  // measures, since the condition on the inner loop fails for afterLooks. Whatever the looks leave
  // running shows as growth: 50 before and 60 after make 1.2, the most that is allowed.
  for (const cost of [costs.video, costs.afterLooks]) {
    await rest()
    for (let run = 0; run < RUNS; run++) cost.push(await ours())
    for (let look = 0; look < LOOKS && cost === costs.video; look++) {
      await press('В чат – звонок продолжается')
      await press('Развернуть звонок')
    }
  }
  return { ...figures, costs }
}

/** The other one's program: a web page in a browser of its own. */
export async function withBoris<T>(space: Space, work: (page: Page) => Promise<T>): Promise<T> {
  const site = await listen(pageFiles('dist-web'), portBlocks())
  // The arguments are taken out and joined with the names below, because a second args would
  // replace those from launchOptions.
  const { args, ...options } = launchOptions()
  const names = namesForBrowser(space.port, { outside: 'cut off' })
  const browser = await chromium.launch({ ...options, args: [...args, ...names] })
  try {
    const page = await browser.newPage({ locale: 'ru-RU', reducedMotion: 'reduce' })
    await page.addInitScript(installProbes)
    await page.goto(`http://localhost:${site.port}/`)
    await signIn(page, boris)
    await untilMarker(page, 'OMEMO_READY')
    // Without this await the browser would close as soon as the work had begun.
    return await work(page)
  } finally {
    await browser.close()
    await site.stop()
  }
}

/** A call is open for an hour, and people do other things beside it. */
export async function callWindow(desk: Desk): Promise<Row[]> {
  const bare = await bareCanvas()
  const { texts, calls, chat, bar, sky, card, hidden, costs } = await desk
    .measure(async ({ space, run }) => {
      await space.addPeople([anna, boris])
      // Boris's page is opened first and closed last, so he is there for the whole run of the
      // caller's program.
      return withBoris(space, (there) => run((program) => talk(program, there, bare.page)))
    })
    .finally(bare.close)
  const unit = `ms in ${SPAN_MS / 1000} s`
  return [
    ratioRow(
      {
        what: 'calls somebody: from the press until his card is painted',
        beside: 'a text, from Enter until it is painted there',
        unit: 'ms',
        most: 2,
      },
      calls,
      texts,
    ),
    ratioRow(
      {
        what: 'talks with the card of the call open: main-thread time',
        beside: 'the same window under the moving stars, idle',
        unit,
        most: 1.5,
      },
      card,
      sky,
    ),
    ratioRow(
      { what: 'the same: processor time of the whole browser', beside: BARE_CANVAS, unit: 'ms a second', most: 5 },
      costs.ours,
      costs.bare,
    ),
    ratioRow(
      {
        what: `the same with the other one's camera, after ${LOOKS} looks into the chat`,
        beside: 'before them',
        unit: 'ms a second',
        most: 1.2,
      },
      costs.afterLooks,
      costs.video,
    ),
    extraRow(
      { what: 'talks while the call is a bar in the chat', beside: 'that chat without a call', unit, most: 10 },
      bar,
      chat,
    ),
    noneRow('frames of the call while the window is hidden', hidden),
  ]
}
