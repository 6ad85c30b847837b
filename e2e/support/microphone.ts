import type { Page } from '@playwright/test'
import { speak } from './tones/toneVoice'

interface MadeUpMicrophone {
  play: (samples: number[]) => Promise<void>
  open: () => number
}

declare global {
  interface Window {
    microphone: MadeUpMicrophone
  }
}

/** Gives the page a microphone that hears nothing but what `say` plays into it. */
export async function bringMicrophone(page: Page): Promise<void> {
  await page.evaluate(() => {
    let context: AudioContext | undefined
    let voice: MediaStreamAudioDestinationNode | undefined
    const tracks: MediaStreamTrack[] = []
    // Made at the first request, which follows a press: before one, the browser keeps it silent.
    navigator.mediaDevices.getUserMedia = async () => {
      context ??= new AudioContext()
      voice ??= context.createMediaStreamDestination()
      await context.resume()
      const stream = voice.stream.clone()
      tracks.push(...stream.getTracks())
      return stream
    }
    window.microphone = {
      open: () => tracks.filter(({ readyState }) => readyState === 'live').length,
      play: (samples) =>
        new Promise((resolve) => {
          if (!context || !voice) throw new Error('nobody listens')
          const buffer = context.createBuffer(1, samples.length, 16_000)
          buffer.copyToChannel(Float32Array.from(samples), 0)
          const source = new AudioBufferSourceNode(context, { buffer })
          source.onended = () => resolve()
          source.connect(voice)
          source.start()
        }),
    }
  })
}

/** Only silence ends what was said. */
const AFTERWARDS = new Float32Array(16_000)

/** Speaks into it, in the words that the tests' speech model knows. */
export const say = (page: Page, text: string): Promise<void> =>
  page.evaluate((samples) => window.microphone.play(samples), [...speak(text), ...AFTERWARDS])

/** How many of its tracks are still open. */
export const openMicrophones = (page: Page): Promise<number> => page.evaluate(() => window.microphone.open())
