/*
 * Tests the ear from the choice of a sound to the shared analyser, with a model context that plays
 * two seconds of a song and plain objects in place of nodes, streams and receivers. The analyser
 * belongs to the module, so a test has to let go of its readers, or its graph would still be there
 * in the next one. The statistics test brings its own clock and waits only for the promised
 * answer.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { robotStream } from '@/cabinmedia/ports'
import { createDanceReader } from '@/dancer/ear/danceReader'
import { cabinDanceSound, type DanceSound } from '@/dancer/ear/danceSound'
import { statsLevelReader } from '@/dancer/ear/receiverLevel'
import { ModelContext } from '@/dancer/testing/analyserModel'
import { playSong, SONG_RATE } from '@/dancer/testing/songs'

const song = playSong({ kind: 'house', bpm: 120, from: 0, seconds: 2 })

afterEach(() => void vi.restoreAllMocks())

it('follows the sound, shares one analyser, and outlives a node that was cut loose', () => {
  const context = new ModelContext(song, SONG_RATE)
  const createGain = vi.spyOn(context, 'createGain')
  // Throws like a node that was disconnected before, which taking the graph down has to survive.
  const cut = vi.fn(() => {
    throw new DOMException('not connected', 'InvalidAccessError')
  })
  // Each call makes a new source in the same context, and a new source is what counts as the next
  // song.
  const track = (): DanceSound => ({ source: { context, connect() {}, disconnect: cut } as unknown as AudioNode })
  let sound: DanceSound | null = null
  const [one, other] = [createDanceReader(() => sound), createDanceReader(() => sound)]
  expect(one.read(true)).toBeNull()

  sound = track()
  context.moveTo(0.2)
  const first = one.read(true)
  expect(first).toMatchObject({ flux: 0, onsets: { bass: 0 } })
  expect(first?.chroma).toHaveLength(12)
  expect(other.read(true)).toBe(first) // no new sound since
  context.moveTo(0.5)
  expect(one.read(true)?.level).toBeGreaterThan(0.003)
  // The second call must not count down again: `other` still holds the analyser, so nothing may be
  // cut yet.
  one.disconnect()
  one.disconnect()
  expect(cut).not.toHaveBeenCalled()

  sound = track() // the next song
  expect(other.read(true)?.sourceRevision).toBe(first!.sourceRevision + 1)
  expect(cut).toHaveBeenCalledTimes(1)
  // A reader that finds no sound lets go by itself, and as the last holder it ends the graph.
  sound = null
  expect(other.read(true)).toBeNull()
  expect(cut).toHaveBeenCalledTimes(2)
  // One gain for each of the two songs; a node, unlike a stream, needs no silent one.
  expect(createGain).toHaveBeenCalledTimes(2)
})

it('tries a sound that cannot be heard only once', () => {
  const createAnalyser = vi.fn(() => {
    throw new Error('no analyser')
  })
  // The reader asks for `sound` only when it reads, so the constant may be declared below.
  const reader = createDanceReader(() => sound)
  const sound = { source: { context: { state: 'running', createAnalyser }, disconnect() {} } as unknown as AudioNode }
  expect([reader.read(true), reader.read(true)]).toEqual([null, null])
  expect(createAnalyser).toHaveBeenCalledTimes(1)
  reader.disconnect()
})

it("prefers somebody's computer to the queue", () => {
  const [over, live] = ['ended', 'live'].map((readyState) => ({ readyState }) as MediaStreamTrack)
  const stream = { getAudioTracks: () => [over, live] } as unknown as MediaStream
  expect(cabinDanceSound(true)).toBeNull()
  const unplug = robotStream.danceStream.connect(() => stream)
  expect(cabinDanceSound(true)).toEqual({ source: stream, track: live })
  unplug()
})

it("takes a receiver's statistics for a level", async () => {
  const track = { muted: false, enabled: true, readyState: 'live' }
  let stat: Record<string, unknown> = {}
  const receiver = { track, getStats: () => Promise.resolve(new Map([['in', stat]])) } as unknown as RTCRtpReceiver
  const read = statsLevelReader(receiver, 7)
  // The first read asks, the second gets the answer. Ten milliseconds later is too early for
  // another question.
  const at = async (now: number, next: Record<string, unknown>) => {
    stat = { id: 'in', type: 'inbound-rtp', kind: 'audio', ...next }
    read(now)
    await vi.waitFor(() => Promise.resolve()) // the answer is here by then
    return read(now + 10)
  }
  expect(await at(0, { totalSamplesDuration: 1, totalAudioEnergy: 0 })).toBeNull()
  // An energy of 0.25 gained in one second gives √0.25 = 0.5; the first known level counts as no
  // rise.
  expect(await at(100, { totalSamplesDuration: 2, totalAudioEnergy: 0.25 })).toMatchObject({
    sourceRevision: 7,
    levelOnly: true,
    level: 0.5,
    flux: 0,
  })
  // The level of 5 is cut to 1, and the rise from 0.5 is the flux.
  expect(await at(200, { totalSamplesDuration: 3, totalAudioEnergy: 0.3, audioLevel: 5 })).toMatchObject({
    level: 1,
    flux: 0.5,
  })
  // 40 ms after the sample the rise, told for 32 ms, is over.
  expect(read(240)).toMatchObject({ flux: 0 })
  // The duration still says 3, so there was no new sound and the level of 0.2 is ignored.
  expect(await at(300, { totalSamplesDuration: 3, totalAudioEnergy: 0.3, audioLevel: 0.2 })).toMatchObject({ level: 1 })
  // The last new sound came at 200, and by 540 its 320 ms are over.
  expect(await at(530, {})).toBeNull() // no new sound for too long
  track.muted = true
  expect(read(540)).toBeNull()
})
