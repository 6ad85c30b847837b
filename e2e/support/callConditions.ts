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

/** The user says no to the browser's question, or never answers it. */
export async function answerMicrophone(page: Page, answer: 'refused' | 'nothing'): Promise<void> {
  await page.addInitScript((given) => {
    const refused = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'))
    navigator.mediaDevices.getUserMedia = given === 'refused' ? refused : () => new Promise(() => {})
  }, answer)
  await page.reload()
}
