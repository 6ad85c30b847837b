import { deskOf, openDeskPages } from './support/deskPages'
import { expect, test } from './support/programModules'

test('a picture and a click pass', async ({ context, moduleServer }) => {
  const { host, viewer, start } = await openDeskPages(context, moduleServer)
  await start({ auto: true })
  await expect.poll(() => deskOf(viewer)).toMatchObject({ peerArmed: true, sharing: true })
  const seen = await viewer.evaluate(async () => {
    const { attachDeskVideo } = await import('/src/link/desk/deskVideo.ts')
    const { sendDeskPointer } = await import('/src/link/desk/sendInput.ts')
    const video = document.createElement('video')
    video.muted = true
    video.autoplay = true
    document.body.append(video)
    attachDeskVideo(video)
    await new Promise((resolve) => (video.onplaying = resolve))
    for (const button of [0, 1, 2]) sendDeskPointer(0.84, 0.19, button)
    return video.videoWidth / video.videoHeight
  })
  expect(seen).toBeCloseTo(16 / 9, 1)
  await expect.poll(() => host.evaluate(() => window.madeUpComputer)).toMatchObject({ clicks: 1, pressed: [] })
})
