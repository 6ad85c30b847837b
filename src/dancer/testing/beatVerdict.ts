import { DanceAnalyser } from '@/dancer/ear/danceAnalyser'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { RhythmClock, type RhythmTick } from '@/dancer/rhythm/rhythmClock'
import { DanceStyleClassifier } from '@/dancer/style/styleClassifier'
import { ModelContext } from '@/dancer/testing/analyserModel'
import { playSong, type Song, SONG_RATE } from '@/dancer/testing/songs'
import type { DanceStyle } from '@/music/tags/danceStyle'

const FRAME_MS = 1000 / 60
/** So much later than in the air a hit is heard. */
const HEARD_LATE_S = 0.04
const LEARNT_AFTER_S = 12
const IN_TIME = 0.2

export interface Heard {
  now: number
  frame: DanceAudioFrame | null
  tick: RhythmTick
  clock: RhythmClock
}

/** Plays a song to the ear, sixty pictures a second. */
export function listen(song: Song, onFrame: (heard: Heard) => void): void {
  const context = new ModelContext(playSong(song), SONG_RATE)
  const sound = { source: context.source }
  const analyser = new DanceAnalyser()
  const clock = new RhythmClock()
  for (let now = 0; now < song.seconds * 1000; now += FRAME_MS) {
    context.moveTo(now / 1000)
    const frame = analyser.read(sound)
    onFrame({ now, frame, tick: clock.update(now, frame), clock })
  }
}

export interface BeatVerdict {
  /** How much of the time after the twelfth second the beat is right; slow songs may count double. */
  inTime: number
  /** How much of it the beat lies in the middle between two. */
  between: number
  /** How much of it the music counts as three. */
  three: number
  bpm: number
  /** The beat of the song that begins the bars, as far as one was found. */
  one: number
  /** What it asks to be danced, in the end. */
  style: DanceStyle
}

export function judgeBeat(song: Song): BeatVerdict {
  let [frames, inTime, between, three, bpm, one] = [0, 0, 0, 0, 0, -1]
  const classifier = new DanceStyleClassifier()
  let style: DanceStyle = 'groove'
  listen(song, ({ now, frame, tick, clock }) => {
    style = classifier.update(now, frame, clock.rhythm)
    if (now < LEARNT_AFTER_S * 1000) return
    const { rhythm } = clock
    frames++
    bpm = rhythm.bpm
    const beat = song.from + ((now / 1000 - HEARD_LATE_S) * song.bpm) / 60
    const heard = rhythm.bpm > 1.5 * song.bpm ? 2 * beat : beat
    const apart = heard - tick.phase
    const off = Math.abs(apart - Math.round(apart))
    if (off <= IN_TIME) inTime++
    if (off >= 0.5 - IN_TIME) between++
    if (rhythm.meter === 3 && rhythm.meterConfidence > 0.32) {
      three++
      one = ((Math.round(heard - rhythm.measurePhase) % 3) + 3) % 3
    }
  })
  return { inTime: inTime / frames, between: between / frames, three: three / frames, bpm, one, style }
}
