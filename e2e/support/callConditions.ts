import type { Page } from '@playwright/test'

/*
 * What calls meet in life. The page's own devices are wrapped, which has to happen before the program loads: call these
 * before signing in.
 */

/** No way leads past the relay: while `space.relay` stands still, the call is cut, and its old path is gone for good. */
export async function useRelaysOnly(page: Page): Promise<void> {
  await page.addInitScript(() => {
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(configuration?: RTCConfiguration) {
        super({ ...configuration, iceTransportPolicy: 'relay' })
      }
    }
  })
  await page.reload()
}

declare global {
  interface Window {
    /** Ends every open microphone; the next one opens only after that time. */
    unplugHeadset(ms: number): void
  }
}

/** The only microphone is a headset that can be pulled out. */
export async function useHeadset(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    const voices = new Set<MediaStreamTrack>()
    let backAt = 0
    navigator.mediaDevices.getUserMedia = async (asked) => {
      await new Promise((resolve) => setTimeout(resolve, Math.max(0, backAt - Date.now())))
      const stream = await open(asked)
      for (const track of stream.getAudioTracks()) voices.add(track)
      return stream
    }
    window.unplugHeadset = (ms) => {
      backAt = Date.now() + ms
      const lost = [...voices]
      voices.clear()
      for (const track of lost) {
        track.stop()
        track.dispatchEvent(new Event('ended'))
      }
    }
  })
  await page.reload()
}

/** The user says no to the browser's question, or never answers it. */
export async function answerMicrophone(page: Page, answer: 'refused' | 'nothing'): Promise<void> {
  await page.addInitScript((given) => {
    const refused = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'))
    navigator.mediaDevices.getUserMedia = given === 'refused' ? refused : () => new Promise(() => {})
  }, answer)
  await page.reload()
}
