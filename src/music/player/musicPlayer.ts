import { onCallAudioChange } from '@/calls/sound/callRoute'
import { syncMusicSink } from '@/calls/sound/callOutput'
import { log } from '@/core/log/logger'
import { signal } from '@/core/signal'
import { musicNow } from '@/music/clock/musicNow'
import { ctxTimeForLocal, forgetAudioTime, readAudioTime } from '@/music/player/audioTime'
import { decodedTrack, forgetTracks, keepTracks, loadTrack, onTrack } from '@/music/player/decodedTracks'
import { musicContextOrNull } from '@/music/player/musicContext'
import type { PlayerTarget } from '@/music/timeline/playerTarget'

/* Plays one song so that its beginning falls on a given moment, and keeps it there. */

/** Two loudspeakers in one room begin to echo beyond that. */
const MUSIC_DRIFT_TOLERANCE_S = 0.03
const MUSIC_FADE_S = 0.015
const VOLUME_GLIDE_S = 0.02
/** A busy page is late: whatever begins at once begins a little ahead, at the place that is right then. */
const START_AHEAD_S = 0.05
const MOST_STARTS = 5
const SAME_TARGET_MS = 2
const READ_MS = 200
const READS_PER_CHECK = 5

interface PlayingTrack {
  id: string
  source: AudioBufferSourceNode
  /** Of this playback alone, before the volume. */
  gain: GainNode
  /** When the song's beginning sounds, in the context's time. */
  zeroAt: number
}

interface Output {
  context: AudioContext
  master: GainNode
}

let output: Output | null | undefined
let playing: PlayingTrack | null = null
let target: PlayerTarget | null = null
let volume = 1
let muted = false
let timer: ReturnType<typeof setInterval> | undefined
const listeners = signal()

function notify(): void {
  listeners.tell()
}

/** Null without an audio engine. */
function openOutput(): Output | null {
  if (output !== undefined) return output
  const context = musicContextOrNull()
  if (!context) return (output = null)
  const master = new GainNode(context, { gain: muted ? 0 : volume })
  master.connect(context.destination)
  context.addEventListener('statechange', () => {
    forgetAudioTime()
    if (context.state === 'running' && target) apply()
  })
  const followDevice = () => void syncMusicSink(context).catch(() => {}) // plays on where it did
  onCallAudioChange(followDevice)
  followDevice()
  return (output = { context, master })
}

function applyVolume(): void {
  if (output) output.master.gain.setTargetAtTime(muted ? 0 : volume, output.context.currentTime, VOLUME_GLIDE_S)
}

function stopSource(): void {
  if (!playing || !output) return
  const { source, gain } = playing
  const { currentTime } = output.context
  playing = null
  source.onended = null
  gain.gain.cancelScheduledValues(currentTime)
  gain.gain.setValueAtTime(gain.gain.value, currentTime)
  gain.gain.linearRampToValueAtTime(0, currentTime + MUSIC_FADE_S)
  source.stop(currentTime + MUSIC_FADE_S + 0.005)
  setTimeout(() => gain.disconnect(), 1000 * (MUSIC_FADE_S + 0.05))
}

/** Brings what sounds in line with the target. */
function apply(): void {
  keepTracks([playing?.id, target?.track.id])
  if (!target) {
    stopSource()
    return notify()
  }
  const { track, room } = target
  const decoded = decodedTrack(track.id)
  if (!decoded) {
    stopSource()
    keepTracks([track.id]) // the one before makes room
    loadTrack(track, room, { priority: true })
    return notify()
  }
  const place = openOutput()
  if (!place) return
  if (place.context.state === 'running') play(place, decoded.buffer, target)
  else place.context.resume().catch(() => {}) // with the next press, then
}

function play({ context, master }: Output, buffer: AudioBuffer, wanted: PlayerTarget): void {
  const { startAtLocalMs, armAtLocalMs, track } = wanted
  const zeroAt = ctxTimeForLocal(context, startAtLocalMs)
  if (playing?.id === track.id && Math.abs(playing.zeroAt - zeroAt) < MUSIC_DRIFT_TOLERANCE_S) return
  stopSource()
  const notBefore = armAtLocalMs === undefined ? zeroAt : ctxTimeForLocal(context, armAtLocalMs)
  for (let tries = 1; tries <= MOST_STARTS; tries++) {
    const soonest = context.currentTime + START_AHEAD_S * tries
    const beginAt = Math.max(notBefore, soonest)
    const position = Math.max(0, beginAt - zeroAt)
    if (position >= buffer.duration) return notify()
    const gain = new GainNode(context)
    gain.connect(master)
    if (beginAt === soonest) {
      gain.gain.setValueAtTime(0, beginAt)
      gain.gain.linearRampToValueAtTime(1, beginAt + MUSIC_FADE_S)
    }
    const source = new AudioBufferSourceNode(context, { buffer })
    source.connect(gain)
    source.start(beginAt, position)
    if (context.currentTime >= beginAt && tries < MOST_STARTS) {
      source.stop()
      gain.disconnect()
      continue
    }
    const mine = (playing = { id: track.id, source, gain, zeroAt })
    source.onended = () => {
      gain.disconnect()
      if (playing !== mine) return
      playing = null
      notify()
    }
    log.info('music', 'play', { id: track.id, offset: Math.round(position * 1000) })
    return notify()
  }
}

let reads = 0

function tick(): void {
  if (output) readAudioTime(output.context)
  if (++reads % READS_PER_CHECK === 0) check()
}

function stopTicking(): void {
  clearInterval(timer)
  timer = undefined
}

function check(): void {
  if (!target) return
  if (!playing) return apply()
  if (!output || playing.id !== target.track.id) return
  const drift = playing.zeroAt - ctxTimeForLocal(output.context, target.startAtLocalMs)
  if (Math.abs(drift) <= MUSIC_DRIFT_TOLERANCE_S) return
  log.info('music', 'resync', { drift: Math.round(drift * 1000) })
  apply()
}

const isNear = (a: number | undefined, b: number | undefined) =>
  a === undefined || b === undefined ? a === b : Math.abs(a - b) < SAME_TARGET_MS

const isSameTarget = (a: PlayerTarget | null, b: PlayerTarget | null) =>
  a && b
    ? a.room === b.room &&
      a.track.id === b.track.id &&
      isNear(a.startAtLocalMs, b.startAtLocalMs) &&
      isNear(a.armAtLocalMs, b.armAtLocalMs)
    : a === b

onTrack((id) => {
  if (id === target?.track.id && decodedTrack(id)) apply()
  else notify()
})

export const musicPlayer = {
  /** Told when a song came or failed, begins or ends; the answer unsubscribes. */
  on: listeners.subscribe,
  /** What must play from now on; null: silence. */
  setTarget(next: PlayerTarget | null): void {
    const isSame = isSameTarget(target, next)
    target = next
    if (next) timer ??= setInterval(tick, READ_MS)
    else stopTicking()
    if (!isSame) apply()
  },
  get currentTarget(): PlayerTarget | null {
    return target
  },
  /** 0 to 1. */
  setVolume(level: number): void {
    volume = level
    applyVolume()
  },
  setMuted(on: boolean): void {
    muted = on
    applyVolume()
  },
  /** Which place of the song is heard, in ms; null while nothing plays. */
  get position(): number | null {
    return playing && output ? (ctxTimeForLocal(output.context, musicNow()) - playing.zeroAt) * 1000 : null
  },
  /** The song before the volume, for whoever dances to it or wants to recognise it. */
  get danceAudioSource(): AudioNode | null {
    return playing?.gain ?? null
  },
  /** The cabin closes. */
  reset(): void {
    target = null
    stopSource()
    stopTicking()
    forgetTracks()
    notify()
  },
}
