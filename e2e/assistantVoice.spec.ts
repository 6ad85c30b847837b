import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { expect, test as base } from './support/journey'
import { bringMicrophone, openMicrophones, say } from './support/microphone'
import { signIn } from './support/signIn'
import { speak } from './support/tones/toneVoice'
import { WAV_RATE, wavFile } from './support/wavFile'

/** The browser's own microphone plays this again and again. */
function commandFile(): Buffer {
  const words = speak('хэй тре который час', 0.8, WAV_RATE)
  const samples = new Float32Array(2 * WAV_RATE + words.length)
  samples.set(words, 2 * WAV_RATE)
  return wavFile(samples)
}

const test = base.extend<object, { commandFolder: string }>({
  commandFolder: [
    async ({}, provide) => {
      const folder = mkdtempSync(join(tmpdir(), 'voice-'))
      writeFileSync(join(folder, 'command.wav'), commandFile())
      await provide(folder)
      rmSync(folder, { recursive: true })
    },
    { scope: 'worker' },
  ],
  launchOptions: [
    ({ launchOptions, commandFolder }, provide) => {
      const file = `--use-file-for-fake-audio-capture=${join(commandFolder, 'command.wav')}`
      return provide({ ...launchOptions, args: [...(launchOptions.args ?? []), file] })
    },
    { scope: 'worker' },
  ],
})

const launcher = (page: Page) => page.getByRole('button', { name: 'ТРЕ – помощник, вид и звук' })
const panel = (page: Page) => page.getByRole('dialog', { name: 'ТРЕ', exact: true })
const question = (page: Page) => page.getByLabel('Вопрос или команда ТРЕ')
const says = (page: Page, text: string) => expect(panel(page).getByText(text)).toBeVisible({ timeout: 60_000 })
/** Shown while it listens with its panel closed. */
const mark = (page: Page) => page.getByRole('button', { name: 'Остановить микрофон ТРЕ' })

/** Opens the panel's settings and switches the wake phrase on. */
async function switchOn(page: Page) {
  if (!(await panel(page).isVisible())) await launcher(page).click()
  await panel(page).getByRole('tab', { name: 'Настройки' }).click()
  await panel(page).getByRole('button', { name: 'Включить «Хэй ТРЕ»' }).click()
}

async function listen(page: Page) {
  await switchOn(page)
  await says(page, 'Микрофон включён. Скажите «Хэй ТРЕ».')
}

/** The model's files that the page asks the network for. */
function modelRequests(page: Page): string[] {
  const asked: string[] = []
  page.context().on('request', (request) => {
    const file = request.url().split('/tones/')[1]
    if (file) asked.push(file)
  })
  return asked
}

test('hands in the dough: a question and a note by voice alone', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await bringMicrophone(page)
  const files = modelRequests(page)
  await listen(page)
  expect(files).toHaveLength(5)
  await page.keyboard.press('Escape')
  await expect(mark(page)).toBeVisible()
  await say(page, 'молоко хлеб')
  await expect(async () => {
    await say(page, 'хэй тре') // like people, once more when nobody answers
    await expect(panel(page)).toBeVisible({ timeout: 3000 })
  }).toPass()
  await says(page, 'Слушаю команду…')
  await say(page, 'который час')
  await expect(question(page)).toHaveValue('который час')
  await says(page, 'Команда распознана. Проверьте текст.')
  expect(await openMicrophones(page)).toBe(0)

  await listen(page)
  expect(files).toHaveLength(5)
  await say(page, 'хэй тре создай заметку дела')
  await expect(panel(page).getByLabel('Название')).toHaveValue('дела')
  const text = panel(page).getByLabel('Текст заметки')
  const dictated = 'Диктуйте текст. Для сохранения скажите «Сохрани заметку».'
  await says(page, dictated)
  await say(page, 'молоко')
  await expect(text).toHaveValue('молоко')
  await say(page, 'хлеб')
  await expect(text).toHaveValue('молоко хлеб')
  await say(page, 'сохрани заметку')
  await expect(panel(page)).toBeHidden()
  await expect(page.getByRole('textbox', { name: 'Текст заметки' })).toHaveValue('молоко хлеб')
})

test('the microphone closes for whatever needs it more; a wrong model is never used', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  await bringMicrophone(page)
  const isClosed = async () => {
    await expect(mark(page)).toBeHidden()
    await expect.poll(() => openMicrophones(page)).toBe(0)
  }
  const listenAside = async () => {
    await listen(page)
    await page.keyboard.press('Escape')
    await expect(mark(page)).toBeVisible()
  }
  const show = (state: string) =>
    page.evaluate((value) => {
      Object.defineProperty(document, 'visibilityState', { configurable: true, value })
      document.dispatchEvent(new Event('visibilitychange'))
    }, state)

  await listenAside()
  await show('hidden')
  await isClosed()
  await show('visible')

  // One damaged file is fetched again, and only that one
  const files = modelRequests(page)
  const damage = () =>
    page.evaluate(async () => {
      const cache = await caches.open('tremzor-tre-voice-ru-v1')
      const kept = await cache.keys()
      const joiner = kept.find(({ url }) => url.endsWith('joiner.onnx'))!
      const bytes = new Uint8Array(await (await cache.match(joiner))!.arrayBuffer())
      bytes[9]! ^= 1
      await cache.put(joiner, new Response(bytes))
    })
  await damage()
  await listenAside()
  expect(files).toEqual(['joiner.onnx'])
  shell.tell('treVoicePause')
  await isClosed()

  await damage()
  await page.context().route('**/tones/joiner.onnx', (route) => route.fulfill({ body: '<html>' }))
  await switchOn(page)
  await says(page, 'Не удалось загрузить русскую модель. Проверьте интернет и попробуйте снова.')
  await page.context().unrouteAll()

  await listenAside()
  await page.getByRole('button', { name: boris.name }).click()
  await page.getByRole('button', { name: 'Позвонить' }).click()
  await expect(mark(page)).toBeHidden()
})

test('the browser’s own microphone hears a command in one breath', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await switchOn(page)
  await expect(question(page)).toHaveValue('который час', { timeout: 60_000 })
})
