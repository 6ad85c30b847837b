import type { Page } from '@playwright/test'
import { useRelaysOnly } from './support/callConditions'
import { callState, expect, listenToCalls, loudness, talk, test, withPhone } from './support/callJourney'
import { signInWithKeys } from './support/signIn'

/** How wide the peer's picture is, once it moves. */
const pictureWidth = (page: Page) =>
  page.evaluate(async () => {
    const video = document.createElement('video')
    video.muted = true
    video.srcObject = window.heard.remote ?? null
    void video.play().catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const frames = video.getVideoPlaybackQuality().totalVideoFrames
    return frames > 1 ? video.videoWidth : 0
  })

/** The camera goes off while the browser still asks what to show, or just as the screen takes its place. */
const showScreenWithoutCamera = (page: Page, moment: 'asks' | 'shows') =>
  page.evaluate(async (at) => {
    const cameraOff = () => void window.calls.setCamOn(false)
    const devices = navigator.mediaDevices
    const ask = devices.getDisplayMedia.bind(devices)
    const senders = RTCRtpSender.prototype
    const replace = Reflect.get(senders, 'replaceTrack') as (track: MediaStreamTrack | null) => Promise<void>
    if (at === 'asks')
      devices.getDisplayMedia = async (asked) => {
        cameraOff()
        await new Promise((resolve) => setTimeout(resolve, 500))
        return ask(asked)
      }
    else
      senders.replaceTrack = function (track) {
        senders.replaceTrack = replace
        const replaced = Reflect.apply(replace, this, [track]) as Promise<void>
        cameraOff()
        return replaced
      }
    await window.calls.startScreenShare({ audio: false, frameRate: 15 })
    devices.getDisplayMedia = ask
  }, moment)

test('two people hear each other, turn their cameras on at once, and show a screen in the next call', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const here = await anna.opens()
  const sent: string[] = []
  here.on('websocket', (socket) => socket.on('framesent', ({ payload }) => sent.push(String(payload))))
  const there = await boris.opens()
  const pages = [here, there]
  await Promise.all([withPhone(anna, here), withPhone(boris, there)])
  await talk(here, there, boris)
  for (const page of pages) await expect.poll(() => loudness(page)).toBeGreaterThan(0.05)

  const cameras = (on: boolean) =>
    Promise.all(pages.map((page) => page.evaluate((wanted) => window.calls.setCamOn(wanted), on)))
  const remoteVideo = (page: Page) => page.evaluate(() => window.calls.current?.remoteVideo)
  await cameras(true)
  for (const page of pages) {
    await expect.poll(() => remoteVideo(page)).toBe(true)
    await expect.poll(() => pictureWidth(page)).toBeGreaterThan(0)
  }
  await cameras(false)
  for (const page of pages) await expect.poll(() => remoteVideo(page)).toBe(false)
  await cameras(true)
  for (const page of pages) {
    await expect.poll(() => remoteVideo(page)).toBe(true)
    expect(await page.evaluate(() => window.calls.isCamOn())).toBe(true)
  }
  expect(await here.evaluate(() => window.calls.startScreenShare({ audio: false, frameRate: 15 }))).toBe(true)
  await here.evaluate(() => window.calls.stopScreenShare())
  expect(await here.evaluate(() => window.calls.isCamOn())).toBe(true)
  for (const moment of ['asks', 'shows'] as const) {
    await here.evaluate(() => window.calls.setCamOn(true))
    await showScreenWithoutCamera(here, moment)
    await expect.poll(() => pictureWidth(there)).toBeGreaterThan(0)
    expect(await remoteVideo(there)).toBe(true)
    await here.evaluate(() => window.calls.stopScreenShare())
    await expect.poll(() => remoteVideo(there)).toBe(false)
  }

  await here.evaluate(() => window.calls.hangup())
  for (const page of pages) await expect.poll(() => callState(page)).toBe('none')
  await talk(there, here, anna)
  await expect.poll(() => loudness(here)).toBeGreaterThan(0.05)
  // A camera that is off again before the other side has taken it stands in nobody's way.
  await there.evaluate(() => void window.calls.setCamOn(true))
  await there.waitForFunction(() => window.calls.current?.videoPending)
  await there.evaluate(() => window.calls.setCamOn(false))
  await expect.poll(() => remoteVideo(here)).toBeFalsy()
  const twice = () => Promise.all([1, 2].map(() => window.calls.startScreenShare({ audio: false, frameRate: 15 })))
  expect(await there.evaluate(twice)).toEqual([true, true])
  await expect.poll(() => pictureWidth(here)).toBeGreaterThan(0)
  await there.evaluate(() => window.calls.stopScreenShare())
  await expect.poll(() => remoteVideo(here)).toBe(false)
  await expect.poll(() => loudness(here)).toBeGreaterThan(0.05)
  const readable = sent.filter((frame) => !frame.includes('disco#info')).join('\n')
  expect(readable).toContain('urn:tremzor:call:encrypted:1')
  expect(readable).not.toMatch(/propose|jingle|candidate|fingerprint/)
})

test('a call whose way is gone finds another one, and outlives the line to the server', async ({ people, space }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const pages = await Promise.all(
    [anna, boris].map(async (person) => {
      const page = await person.opens()
      await useRelaysOnly(page)
      await signInWithKeys(page, person)
      await listenToCalls(page)
      return page
    }),
  )
  const [here, there] = pages as [Page, Page]
  const lines: string[] = []
  for (const page of pages) page.on('console', (line) => lines.push(line.text()))
  await talk(here, there, boris)
  await expect.poll(() => lines.join('\n')).toContain('[отчёт] путь звука: реле')

  await space.control('cut', anna.jid)
  await expect.poll(() => loudness(here)).toBeGreaterThan(0.05)

  await space.relay!.stop()
  await expect.poll(() => callState(here), { timeout: 40_000 }).toBe('connecting')
  await space.relay!.start()
  // The state alone may be that from before: one side notices the break later than the other.
  for (const page of pages) await expect.poll(() => loudness(page), { timeout: 30_000 }).toBeGreaterThan(0.05)
  for (const page of pages) expect(await callState(page)).toBe('active')
  expect(lines.join('\n')).toMatch(/\[отчёт] перезапуск ICE[^]*\[отчёт] связь восстановлена за/)

  await here.evaluate(() => window.calls.hangup())
  await expect.poll(() => callState(there)).toBe('none')
})
