import type { Page } from '@playwright/test'
import type { PeerMediaSession } from '../src/calls/peer/peerMediaSession'
import { giveEars } from './support/hearing'
import { expect, test } from './support/programModules'

declare global {
  interface Window {
    anna: PeerMediaSession
    boris: PeerMediaSession
    /** How often the browser was asked for a microphone or camera, and for a screen. */
    opened: { devices: number; screens: MediaStream[] }
  }
}

/** Anna and Boris in a call, both in one page. Her screen is blue and hums. */
async function startCall(page: Page, video: boolean): Promise<void> {
  await giveEars(page)
  await page.evaluate(async (withVideo) => {
    const { PeerMediaSession } = await import('/src/calls/peer/peerMediaSession.ts')
    const devices = navigator.mediaDevices
    const opened: Window['opened'] = { devices: 0, screens: [] }
    const open = devices.getUserMedia.bind(devices)
    devices.getUserMedia = (asked) => {
      opened.devices++
      return open(asked)
    }
    devices.getDisplayMedia = () => {
      const canvas = document.createElement('canvas')
      const brush = canvas.getContext('2d')!
      brush.fillStyle = 'blue'
      setInterval(() => brush.fillRect(0, 0, canvas.width, canvas.height), 50)
      const context = new AudioContext()
      const sound = context.createMediaStreamDestination()
      const tone = new OscillatorNode(context)
      tone.connect(sound)
      tone.start()
      const screen = new MediaStream([...canvas.captureStream().getTracks(), ...sound.stream.getTracks()])
      opened.screens.push(screen)
      return Promise.resolve(screen)
    }
    const anna = new PeerMediaSession([], { onIceCandidate: (candidate) => void boris.addIceCandidate(candidate) })
    const boris = new PeerMediaSession([], { onIceCandidate: (candidate) => void anna.addIceCandidate(candidate) })
    Object.assign(window, { anna, boris, opened })
    await anna.getLocalMedia(withVideo)
    await boris.getLocalMedia(withVideo)
    await boris.setRemoteDescription(await anna.createOffer(withVideo))
    await anna.setRemoteDescription(await boris.createAnswer())
  }, video)
}

const borisHears = (page: Page) => page.evaluate(async () => (await window.loudest(window.boris.remoteStream)) > 0.05)

test('another microphone takes over: muted as the old one, and back after it was lost', async ({
  modulePage: page,
}) => {
  await startCall(page, false)
  expect(await borisHears(page)).toBe(true)
  const replaced = await page.evaluate(async () => {
    const swaps = [window.anna.replaceMicrophone(), window.anna.replaceMicrophone()]
    window.anna.setMicEnabled(false) // while both still open
    return Promise.all(swaps)
  })
  expect(replaced).toEqual([true, true])
  await expect.poll(() => borisHears(page)).toBe(false)

  const lost = await page.evaluate(async () => {
    const { anna } = window
    anna.setMicEnabled(true)
    const devices = navigator.mediaDevices
    const open = devices.getUserMedia.bind(devices)
    devices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'))
    const result = [await anna.replaceMicrophone(), anna.isMicEnabled(), document.querySelector('.toast')?.textContent]
    devices.getUserMedia = open
    anna.setMicEnabled(true)
    await anna.micSwap
    return [...result, anna.isMicEnabled(), anna.localStream!.getTracks().length]
  })
  expect(lost).toEqual([false, false, expect.stringContaining('Нет доступа к микрофону'), true, 1])
  expect(await borisHears(page)).toBe(true)
})

test('whoever looked for a new way, and didn’t need it, hears the other one as before', async ({
  modulePage: page,
}) => {
  await startCall(page, false)
  for (let time = 1; time <= 2; time++) {
    await page.evaluate(async () => {
      const { newCall } = await import('/src/calls/lifecycle/call.ts')
      const { dropUnansweredRestart } = await import('/src/calls/recovery/ownRestart.ts')
      const { noteRestartOffered } = await import('/src/calls/recovery/restartState.ts')
      const session = { id: 'c1', peerJid: 'anna@x', media: ['audio'], state: 'active', startedAt: 0 } as const
      const call = newCall({ ...session, direction: 'incoming' }, 'responder')
      call.media = window.boris
      noteRestartOffered(call.restart, undefined)
      await window.boris.restartIceAndOffer()
      await dropUnansweredRestart(call)
    })
    expect(await borisHears(page)).toBe(true)
  }
})

test('the screen takes the camera’s place with its sound, and gives it back', async ({ modulePage: page }) => {
  await startCall(page, true)
  const seen = () =>
    page.evaluate(async () => {
      const video = document.createElement('video')
      video.srcObject = new MediaStream(window.boris.remoteStream.getVideoTracks())
      video.muted = true
      await video.play()
      const canvas = new OffscreenCanvas(1, 1)
      const brush = canvas.getContext('2d')!
      brush.drawImage(video, 0, 0, 1, 1)
      const [red, green, blue] = brush.getImageData(0, 0, 1, 1).data
      return blue! > 150 && red! < 100 && green! < 100 ? 'screen' : 'camera'
    })
  await expect.poll(seen).toBe('camera')

  const started = await page.evaluate(async () => {
    const { anna, opened } = window
    const both = await Promise.all([anna.startScreenShare({ audio: true }), anna.startScreenShare()])
    anna.localStream!.getAudioTracks()[0]!.enabled = false // the screen is heard without the voice
    return [...both, opened.screens.length, anna.isScreenAudioOn(), anna.outgoingVideoTrack() === anna.screenTrack]
  })
  expect(started).toEqual([true, true, 1, true, true])
  await expect.poll(seen).toBe('screen')
  expect(await borisHears(page)).toBe(true)
  expect(await page.evaluate(() => window.anna.replaceMicrophone())).toBe(true)
  expect(await borisHears(page)).toBe(true)

  const stopped = await page.evaluate(async () => {
    const { anna, opened } = window
    await anna.stopScreenShare()
    const late = anna.startScreenShare()
    await anna.stopScreenShare() // while it opens
    const live = opened.screens.flatMap((screen) => screen.getTracks()).filter((track) => track.readyState === 'live')
    return [await late, live.length, anna.isCamEnabled(), anna.isScreenAudioOn()]
  })
  expect(stopped).toEqual([false, 0, true, false])
  await expect.poll(seen).toBe('camera')
  await expect.poll(() => borisHears(page)).toBe(false)

  // Another microphone comes just when a screen with sound starts: it is the one that is heard.
  const voices = await page.evaluate(async () => {
    const { anna } = window
    const [microphone] = anna.localStream!.getAudioTracks()
    microphone!.enabled = true
    await Promise.all([anna.startScreenShare({ audio: true }), anna.replaceMicrophone()])
    const mixed = anna.screenAudio?.mic === anna.localStream!.getAudioTracks()[0]
    await anna.stopScreenShare()
    return [microphone!.readyState, mixed]
  })
  expect(voices).toEqual(['ended', true])
  await expect.poll(() => borisHears(page)).toBe(true)
})

test('a call by voice gets a camera, which waits while the screen is shown', async ({ modulePage: page }) => {
  await startCall(page, false)
  const result = await page.evaluate(async () => {
    const { anna, boris } = window
    const shown = await anna.startScreenShare()
    const needs = anna.screenNeedsSection()
    const section = anna.addVideoTransceiver(anna.outgoingVideoTrack(), 'sendonly')
    await boris.setRemoteDescription(await anna.renegotiationOffer())
    await anna.setRemoteDescription(await boris.createAnswer())
    const camera = await anna.openCamera()
    const steps = [shown, needs, anna.screenNeedsSection(), await anna.attachCamera(section.mid!, camera)]
    steps.push(section.sender.track === anna.screenTrack)
    await anna.stopScreenShare()
    steps.push(section.sender.track === camera)
    const side = await anna.switchCamera()
    steps.push(section.sender.track !== camera, section.sender.track?.readyState === 'live')
    await anna.dropCamera()
    steps.push(section.sender.track === null, camera.readyState === 'ended')
    return { steps, side, ids: boris.pc.getTransceivers().length }
  })
  expect(result).toEqual({
    steps: [true, true, false, true, true, true, true, true, true, true],
    side: 'environment',
    ids: 2,
  })
})

test('a running call tells its path and what passes', async ({ modulePage: page }) => {
  await startCall(page, true)
  await expect
    .poll(() => page.evaluate(async () => (await window.anna.sampleMediaDiagnostics())?.videoReceived.frames ?? 0))
    .toBeGreaterThan(5)
  const { summary, sample, report } = await page.evaluate(async () => {
    const { rtcStatsReport } = await import('/src/calls/stats/statsText.ts')
    const { anna } = window
    const [found, sampled] = await Promise.all([anna.sampleStats(), anna.sampleMediaDiagnostics()])
    return { summary: found!, sample: sampled!, report: rtcStatsReport(found!) }
  })
  expect(summary).toMatchObject({ localType: expect.stringMatching(/host|prflx/), protocol: 'udp' })
  expect(report).toMatchObject({ путь: expect.stringMatching(/ ↔ .* по udp/), видео: expect.stringContaining('x') })
  expect(sample).toMatchObject({ connection: 'connected', route: 'direct', dtls: 'connected', microphone: true })
})

test('however often somebody looks at a call, its voices keep nothing of that', async ({ modulePage: page }) => {
  await startCall(page, false)
  const streams = await page.evaluateHandle(async () => {
    const { VoiceMeter } = await import('/src/callui/stage/VoiceMeter.ts')
    const meter = new VoiceMeter()
    const heard: WeakRef<MediaStream>[] = []
    for (let look = 0; look < 5; look++) {
      const ears = new AudioContext()
      const plug = ears.createMediaStreamSource.bind(ears)
      ears.createMediaStreamSource = (stream) => {
        heard.push(new WeakRef(stream))
        return plug(stream)
      }
      meter.listen(ears, window.anna.localStream!)
      meter.deafen()
      await ears.close()
    }
    return heard
  })
  const kept = async () => {
    await page.requestGC()
    return streams.evaluate((heard) => heard.map((stream) => stream.deref() !== undefined))
  }
  await expect.poll(kept).toEqual([false, false, false, false, false])
})
