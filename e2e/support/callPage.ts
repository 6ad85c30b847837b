import type { Page } from '@playwright/test'
import { giveEars } from './hearing'
import type { Person } from '../../space/server'
import { signInWithKeys } from './signIn'

/** Signs in and opens the chat with the other person. */
export async function chatWith(page: Page, person: Person, other: Person): Promise<void> {
  await signInWithKeys(page, person)
  await giveEars(page)
  await page.getByRole('button', { name: other.name }).first().click()
}

/** The window of the call. */
export const card = (page: Page) => page.getByRole('dialog', { name: /звонок/i })

/** How loud the peer's sound is that the page plays, from 0 to 1. */
export const heard = (page: Page): Promise<number> =>
  page.evaluate(() => {
    const playing = [...document.querySelectorAll('audio')].filter(({ paused }) => !paused)
    const voice = playing
      .map(({ srcObject }) => srcObject as MediaStream | null)
      .find((one) => one?.getAudioTracks()[0])
    return voice ? window.loudest(voice) : 0
  })

/** Whether the peer's picture goes on; in a window of its own it is the only one. */
export const moves = (page: Page): Promise<boolean> =>
  page.evaluate(async () => {
    const video = document.querySelector<HTMLVideoElement>('.call-remote > video, .media-window-content > video')
    const before = video?.getVideoPlaybackQuality().totalVideoFrames ?? 0
    await new Promise((resolve) => setTimeout(resolve, 500))
    return (video?.getVideoPlaybackQuality().totalVideoFrames ?? 0) > before
  })
