import type { Page } from '@playwright/test'
import { ModelContext } from '@/dancer/testing/analyserModel'
import type { DanceReader } from '@/dancer/ear/danceReader'
import { playSong, SONG_RATE } from '@/dancer/testing/songs'
import { addSong } from './support/cabin'
import { createCabin, openSection, rowOf, says } from './support/cabinScreens'
import { signInWithKeys } from './support/signIn'
import { noiseSong } from './support/songEar'
import { expect, test } from './support/voiceRoom'

test("the ear's model hears what the browser's analyser hears", async ({ page }) => {
  const song = playSong({ kind: 'rock', bpm: 126, from: 0.4, seconds: 1 })
  const moments = [10, 11, 13, 20, 33].map((block) => (block * 1024) / SONG_RATE)
  const heard = await page.evaluate(
    async ([samples, rate, stops]) => {
      const context = new OfflineAudioContext(1, samples.length, rate)
      const buffer = context.createBuffer(1, samples.length, rate)
      buffer.copyToChannel(Float32Array.from(samples), 0)
      const source = new AudioBufferSourceNode(context, { buffer })
      const analyser = new AnalyserNode(context, { fftSize: 4096, smoothingTimeConstant: 0.2 })
      source.connect(analyser).connect(context.destination)
      source.start()
      const spectra: number[][] = []
      for (const stop of stops)
        void context.suspend(stop).then(() => {
          const spectrum = new Uint8Array(2048)
          analyser.getByteFrequencyData(spectrum)
          spectra.push([...spectrum])
          return context.resume()
        })
      await context.startRendering()
      return spectra
    },
    [[...song], SONG_RATE, moments] as const,
  )
  expect(Math.max(...heard[4]!)).toBeGreaterThan(100)
  const model = new ModelContext(song, SONG_RATE)
  const analyser = model.createAnalyser()
  analyser.smoothingTimeConstant = 0.2
  for (const [at, moment] of moments.entries()) {
    model.moveTo(moment + 0.0001)
    const spectrum = new Uint8Array(2048)
    analyser.getByteFrequencyData(spectrum)
    const apart = heard[at]!.map((byte, bin) => Math.abs(byte - spectrum[bin]!))
    expect(Math.max(...apart)).toBeLessThanOrEqual(1)
  }
})

const BPM = 125
const FIRST_BEAT = 0.35
const BEAT_MS = 60_000 / BPM

declare global {
  interface Window {
    songBegan: number
    ear: DanceReader
  }
}

/** The dancers hear this song by the page's clock, which a busy machine can't disturb. */
async function letThemHear(page: Page, song: Float32Array): Promise<void> {
  const samples = Buffer.from(Int16Array.from(song, (sample) => sample * 32_767).buffer).toString('base64')
  await page.evaluate(
    ([text, rate]) => {
      const bytes = Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
      const context = new window.ModelContext(
        Float32Array.from(new Int16Array(bytes.buffer), (sample) => sample / 32_767),
        rate,
      )
      const { source } = context
      window.songBegan = performance.now()
      Object.defineProperty(window.musicPlayer, 'danceAudioSource', {
        get() {
          context.moveTo((performance.now() - window.songBegan) / 1000)
          return source
        },
      })
    },
    [samples, SONG_RATE] as const,
  )
}

/** How bright the floor is, and at which beat of the song. */
const seeFloor = (page: Page): Promise<{ light: number; ms: number }> =>
  page.evaluate(() => {
    const picture = document.querySelector<HTMLCanvasElement>('.cabin-dancer')!
    const spots = 15 // legs cover some of them
    const copy = new OffscreenCanvas(spots, 1).getContext('2d')!
    const { width, height } = picture
    const [all, floor] = [picture, document.querySelector('.cabin-floor')!].map((one) => one.getBoundingClientRect())
    const ground = ((floor!.bottom - all!.top) / all!.height) * height
    copy.drawImage(picture, 0.42 * width, 0.92 * ground, 0.36 * width, 0.04 * ground, 0, 0, spots, 1)
    const lights = [...copy.getImageData(0, 0, spots, 1).data].filter((_, at) => at % 4 === 3)
    return { light: lights.toSorted((a, b) => a - b)[4]!, ms: performance.now() - window.songBegan }
  })

/** How far from the song's beat the light on the floor is strongest, in beats; Infinity when it doesn't pulse. */
async function lightOffBeat(page: Page): Promise<number> {
  const seen: { light: number; ms: number }[] = []
  for (let eighth = 0; eighth < 48; eighth++) {
    await page.clock.runFor(BEAT_MS / 8 - 17)
    await page.waitForTimeout(80) // for the worker that draws
    await page.clock.runFor(17)
    await page.waitForTimeout(80)
    seen.push(await seeFloor(page))
  }
  // The mist that drifts over the floor makes it slowly lighter or darker.
  const sum = (part: typeof seen) => part.reduce((total, { light }) => total + light, 0)
  const drift = (sum(seen.slice(24)) - sum(seen.slice(0, 24))) / 24 ** 2
  let [x, y] = [0, 0]
  for (const [at, { light, ms }] of seen.entries()) {
    const beat = 2 * Math.PI * (ms / BEAT_MS + FIRST_BEAT)
    x += (light - drift * at) * Math.cos(beat)
    y += (light - drift * at) * Math.sin(beat)
  }
  return Math.hypot(x, y) < 10 ? Infinity : Math.abs(Math.atan2(y, x)) / (2 * Math.PI)
}

test('figures dance to the song of the cabin, on its beat, and stop with it', async ({ people }) => {
  test.setTimeout(400_000)
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 900, height: 600 } })
  await page.clock.install() // in an open cabin the moment without a time can look like a long sleep
  await signInWithKeys(page, anna)
  await openSection(page)
  await createCabin(page, 'Танцы')
  await rowOf(page, 'Танцы').click()
  await says(page, '1 / 10 в голосе')
  await addSong({ page }, noiseSong(120))
  const picture = page.locator('.cabin-dancer')
  await expect(picture).toBeVisible()
  await page.getByRole('button', { name: 'TREsic', exact: true }).click()
  await says(page, 'Танец по звуку · Грув')

  await page.clock.pauseAt(Date.now() + 1000)
  await letThemHear(page, playSong({ kind: 'house', bpm: BPM, from: FIRST_BEAT, seconds: 60 }))
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  for (let second = 0; second < 14; second++) await page.clock.runFor(1000)
  await says(page, 'Танец по звуку · Электро')
  expect(await lightOffBeat(page)).toBeLessThan(0.2)

  await page.clock.resume()
  await page.getByRole('button', { name: 'Пауза' }).click()
  await expect(picture).toHaveCount(0)
  await page.getByRole('button', { name: 'Играть' }).click()
  await expect(picture).toBeVisible()

  // Somebody's computer comes before the queue.
  const level = () => page.evaluate(() => window.ear.read(false)?.level ?? 0)
  await page.evaluate(() => (window.ear = window.createDanceReader()))
  expect(await level()).toBe(0)
  await page.evaluate(() => {
    const context = new AudioContext()
    const end = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    tone.connect(end)
    tone.start()
    window.robotStream.danceStream.connect(() => end.stream)
  })
  await expect.poll(level).toBeGreaterThan(0.003)
})
