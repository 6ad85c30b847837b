import type { Page } from '@playwright/test'

/**
 * Ears for a page: `loudest(stream)` tells how loud a stream gets, from 0 to 1. The made-up microphone beeps once a
 * second, and without a sound card the connection's own statistics stay silent.
 */
export async function giveEars(page: Page): Promise<void> {
  await page.evaluate(() => {
    Object.assign(window, {
      async loudest(stream: MediaStream, ms = 1600): Promise<number> {
        const context = new AudioContext()
        const element = new Audio() // a remote track flows only while something plays it
        element.srcObject = stream
        element.muted = true
        void element.play().catch(() => {}) // never begins when the stream ends first
        await context.resume()
        // It remembers more than half a second: no beep slips through between two looks, however busy the machine.
        const analyser = new AnalyserNode(context, { fftSize: 32_768 })
        context.createMediaStreamSource(stream).connect(analyser)
        const samples = new Float32Array(analyser.fftSize)
        let loudest = 0
        for (const end = performance.now() + ms; performance.now() < end;) {
          await new Promise((resolve) => setTimeout(resolve, Math.min(ms, 250)))
          analyser.getFloatTimeDomainData(samples)
          loudest = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), loudest)
        }
        element.srcObject = null // a browser has only so many outputs
        await context.close()
        return loudest
      },
    })
  })
}

declare global {
  interface Window {
    loudest(stream: MediaStream, ms?: number): Promise<number>
  }
}
