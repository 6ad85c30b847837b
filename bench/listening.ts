import type { Page } from '@playwright/test'
import { bringMicrophone } from '../e2e/support/microphone'
import { speak } from '../e2e/support/tones/toneVoice'
import type { Desk, Program } from './desk'
import { mainThreadClock, untilUncovered } from './probes'
import { limitRow, median, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 1500
const RATE = 16_000
/** What must pass before an utterance counts as over. */
const SILENCE_MS = 600

/** The engine is compiled anew each time, which takes a busy machine a while. */
const READY_WITHIN_MS = 90_000

const panel = (page: Page) => page.getByRole('dialog', { name: 'ТРЕ', exact: true })
const openPanel = (page: Page) => page.getByRole('button', { name: 'ТРЕ – помощник, вид и звук' }).click()

/** In turns: it listens into a silent room, and then it doesn't. */
async function listenInSilence(page: Page) {
  const clock = await mainThreadClock(page)
  const workWhile = async () => {
    await page.waitForTimeout(SPAN_MS) // what was pressed has settled
    const before = await clock()
    await page.waitForTimeout(SPAN_MS)
    return (await clock()) - before
  }
  const listening: number[] = []
  const idle: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await openPanel(page)
    await panel(page).getByRole('tab', { name: 'Настройки' }).click()
    await panel(page).getByRole('button', { name: 'Включить «Хэй ТРЕ»' }).click()
    await panel(page).getByText('Микрофон включён.').waitFor({ timeout: READY_WITHIN_MS })
    await page.keyboard.press('Escape')
    listening.push(await workWhile())
    await page.getByRole('button', { name: 'Остановить микрофон ТРЕ' }).click()
    idle.push(await workWhile())
  }
  return { listening, idle }
}

/** From the last sound of a command until its text can be read. */
async function dictate(page: Page): Promise<number> {
  await panel(page).getByRole('button', { name: 'Продиктовать' }).click()
  await panel(page).getByText('Слушаю команду…').waitFor({ timeout: READY_WITHIN_MS })
  const words = speak('который час')
  const spoken = words.findLastIndex((sample) => sample !== 0)
  const samples = [...words, ...new Float32Array(2 * RATE)]
  return page.evaluate(
    async ([sound, lengthMs]) => {
      const field = document.querySelector<HTMLInputElement>('.assistant-question input')!
      const began = performance.now()
      void window.microphone.play(sound)
      return (await probes.paintedWith(() => field.value !== '')) - began - lengthMs
    },
    [samples, (spoken * 1000) / RATE] as const,
  )
}

async function talk({ page }: Program) {
  await untilUncovered(page)
  await bringMicrophone(page)
  await page.getByRole('button', { name: 'Шаттл' }).click() // where a sky moves, as in any idle window
  const work = await listenInSilence(page)
  await openPanel(page)
  await panel(page).getByRole('tab', { name: 'Спросить' }).click()
  const waits: number[] = []
  for (let run = 0; run < RUNS; run++) {
    waits.push(await dictate(page))
    await page.getByLabel('Вопрос или команда ТРЕ').fill('')
  }
  return { ...work, waits }
}

/** Leaves the assistant listening, and tells it something. */
export async function listening(desk: Desk): Promise<Row[]> {
  const figures = await desk.measure(({ run }) => run(talk))
  const what = 'leaves the assistant listening in a silent room: main-thread time'
  const span = { what, beside: 'the same window without it', unit: `ms in ${SPAN_MS / 1000} s`, most: 1.2 }
  return [
    ratioRow(span, figures.listening, figures.idle),
    limitRow('speaks a command: from its last sound to its text', median(figures.waits), 'ms', 1.5 * SILENCE_MS),
  ]
}
