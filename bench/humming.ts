import type { Page } from '@playwright/test'

/** The browser's made-up microphone only beeps, twice a second: this one goes on, as a voice does. */
export const letHum = (page: Page): Promise<void> =>
  page.evaluate(() => {
    let context: AudioContext | undefined // one left behind by each call would go on working
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      if (wanted?.video) return open(wanted)
      context ??= new AudioContext()
      await context.resume()
      const output = context.createMediaStreamDestination()
      const tone = new OscillatorNode(context)
      tone.connect(new GainNode(context, { gain: 0.2 })).connect(output)
      tone.start()
      return output.stream
    }
  })
