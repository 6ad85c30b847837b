import type { Page } from '@playwright/test'
import type { Settings } from '../src/core/settings/defaults'
import { expect, expectAllHear, gather, links, type Member, newCabin, test } from './support/voiceRoom'

declare global {
  interface Window {
    /** The microphones that were opened, and what was asked of the last one. */
    microphones: MediaStreamTrack[]
    askedFor: MediaTrackConstraints
    /** Who was to get the computer's sound, each time. */
    computerSoundFor: string[][]
  }
}

/** Microphones that hum: the made-up ones only beep. The device "far" hums at half the loudness. */
const hum = (page: Page) =>
  page.evaluate(() => {
    window.microphones = []
    navigator.mediaDevices.getUserMedia = async (asked) => {
      const context = new AudioContext()
      await context.resume()
      const output = context.createMediaStreamDestination()
      const tone = new OscillatorNode(context)
      window.askedFor = asked!.audio as MediaTrackConstraints
      const isFar = JSON.stringify(window.askedFor).includes('"far"')
      tone.connect(new GainNode(context, { gain: isFar ? 0.1 : 0.2 })).connect(output)
      tone.start()
      window.microphones.push(...output.stream.getAudioTracks())
      return output.stream
    }
  })

const loudness = ({ page }: Member) =>
  page.evaluate(() => window.loudest(window.voice.snapshot()!.peers[0]!.stream, 400))

const sessions = ({ page }: Member) => page.evaluate(() => window.voice.debugDump().match(/sid=\S+/g))

const set = ({ page }: Member, change: Partial<Settings>) =>
  page.evaluate((settings) => window.useSettings.getState().patch(settings), change)

test('a member is heard as he wants to be, from whichever microphone', async ({ people }) => {
  test.setTimeout(300_000)
  const room = newCabin()
  const members = await gather(await people('anna', 'boris'), room)
  const [anna, boris] = members as [Member, Member]
  for (const { page } of members) await hum(page)
  await anna.page.evaluate((where) => window.voice.join(where, { silent: true }), room)
  await boris.page.evaluate((where) => window.voice.join(where, { silent: true, listenOnly: true }), room)
  await expect.poll(() => links(anna), { timeout: 40_000 }).toBe(`${boris.nick} active`)
  const before = await sessions(anna)
  await expect.poll(() => loudness(anna)).toBeLessThan(0.01)
  await boris.page.evaluate(() => window.voice.setMicOn(true))
  await expectAllHear(members)

  const hears = (level: number) => expect.poll(() => loudness(boris), { timeout: 15_000 }).toBeCloseTo(level, 1)
  await hears(0.2)
  await set(anna, { cabinMicGain: 2 })
  await hears(0.4)
  expect(await anna.page.evaluate(() => window.voice.cabinMicrophoneStatus())).toMatchObject({
    gainApplied: 2,
    thresholdAvailable: true,
  })
  await set(anna, { cabinMicGain: 0 })
  await hears(0)
  await set(anna, { cabinMicGain: 3 })
  await anna.page.evaluate(() => window.voice.setMicOn(false))
  await hears(0)
  await anna.page.evaluate(() => window.voice.setMicOn(true))
  await hears(0.6)

  await anna.page.evaluate(() => window.voice.selectCabinMicrophone('far'))
  await hears(0.3)
  await anna.page.evaluate(() => {
    const lost = window.microphones.at(-1)!
    lost.stop()
    lost.dispatchEvent(new Event('ended'))
  })
  await expect.poll(() => anna.page.evaluate(() => window.microphones.length)).toBe(3)
  await hears(0.3)
  expect(await anna.page.evaluate(() => window.microphones.map(({ readyState }) => readyState))).toEqual([
    'ended',
    'ended',
    'live',
  ])
  expect(await sessions(anna)).toEqual(before)

  await boris.page.evaluate(() => {
    window.cabinVoiceMixer.bindSpeakingLevels(window.voice.speakingLevels)
    window.cabinVoiceMixer.update(window.voice.snapshot()!.peers)
  })
  await expect.poll(() => boris.page.evaluate((nick) => window.cabinVoiceMixer.isSpeaking(nick), anna.nick)).toBe(true)

  const sent = await anna.page.evaluate(async () => {
    window.computerSoundFor = []
    window.robotStream.syncSending.connect((_room, _stream, targets) => {
      window.computerSoundFor.push(targets.map(({ nick }) => nick))
      return Promise.resolve()
    })
    const sound = new AudioContext().createMediaStreamDestination().stream
    const began = await window.voice.setComputerSound(sound, window.voice.computerSoundGuard())
    return [began, window.computerSoundFor[0], window.voice.computerSoundActive()]
  })
  expect(sent).toEqual([true, [boris.nick], true])
  await boris.page.evaluate(() => window.voice.leave())
  await expect.poll(() => anna.page.evaluate(() => window.computerSoundFor.at(-1))).toEqual([])
  await anna.page.evaluate(() => window.voice.leave())
  expect(
    await anna.page.evaluate(() => [window.voice.computerSoundActive(), window.microphones.at(-1)!.readyState]),
  ).toEqual([false, 'ended'])
})
