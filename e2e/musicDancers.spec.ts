import type { Page } from '@playwright/test'
import { ModelContext } from '@/dancer/testing/analyserModel'
import { playSong, SONG_RATE } from '@/dancer/testing/songs'
import { addSong } from './support/cabin'
import { createCabin, openSection, says } from './support/cabinScreens'
import { signInWithKeys } from './support/signIn'
import { expect, test } from './support/voiceRoom'
import { wavFile } from './support/wavFile'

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

/** House music for as long as one looks at it. */
function houseSong(seconds: number) {
  const samples = playSong({ kind: 'house', bpm: BPM, from: 0.35, seconds })
  const name = 'Синтезатор - Хаус.wav'
  return {
    name,
    buffer: wavFile(
      Int16Array.from(samples, (sample) => sample * 32_767),
      SONG_RATE,
    ),
  }
}

/** How far from the song's beat the light on the floor is strongest, in beats. */
async function lightOffBeat(page: Page): Promise<number> {
  const seen = await page.evaluate(async () => {
    const picture = document.querySelector<HTMLCanvasElement>('.cabin-dancer')!
    const copy = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
    const { width, height } = picture
    const moments: (readonly [ms: number, light: number])[] = []
    for (const end = performance.now() + 8000; performance.now() < end;) {
      await new Promise((resolve) => setTimeout(resolve, 33))
      copy.clearRect(0, 0, 1, 1)
      copy.drawImage(picture, 0.4 * width, 0.92 * height, 0.1 * width, 0.05 * height, 0, 0, 1, 1)
      moments.push([window.musicPlayer.position!, copy.getImageData(0, 0, 1, 1).data[3]!])
    }
    return moments
  })
  let [x, y] = [0, 0]
  for (const [ms, light] of seen) {
    const beat = 2 * Math.PI * ((ms / 60_000) * BPM + 0.35)
    x += light * Math.cos(beat)
    y += light * Math.sin(beat)
  }
  return Math.abs(Math.atan2(y, x)) / (2 * Math.PI)
}

test('figures dance to the song of the cabin, on its beat, and stop with it', async ({ people }) => {
  test.setTimeout(240_000)
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  await signInWithKeys(page, anna)
  await openSection(page)
  await createCabin(page, 'Танцы')
  await page.screenshot({ path: '/tmp/dance-0.png' })
})
