import { audioEngine } from '@/cabinmedia/mixer/audioEngine'
import {
  isSpeakingSample,
  SILENT,
  SPEAKING_SAMPLE_MS,
  speakingHold,
  type SpeakingState,
} from '@/cabinmedia/mixer/speaking'
import { type VoiceMeter, voiceMeter } from '@/cabinmedia/mixer/voiceMeter'
import { voicePrefs } from '@/cabinmedia/mixer/voicePrefs'
import { VoiceSink } from '@/cabinmedia/mixer/voiceSink'
import { onUserGesture } from '@/cabinmedia/userGesture'
import type { SpeakingLevels } from '@/cabinmedia/voice/speakingLevels'
import { getCallRoute } from '@/calls/sound/callRoute'
import { log } from '@/core/log/logger'
import type { CabinPerson } from '@/core/settings/defaults'
import { signal } from '@/core/signal'

/** How a voice plays, for the cabin's journal. */
export interface VoicePlaybackDiagnostics {
  present: boolean
  paused: boolean
  muted: boolean
  volume: number
  readyState: number
  currentTime: number
  errorCode: number | null
}

const sinks = new Map<string, VoiceSink>()
const listeners = signal()
const prefs = voicePrefs()
const boosts = audioEngine(() => applyVolumes())

let host: HTMLElement | undefined
let deafened = false
let masterVolume = 1
let gate: ((nick: string) => boolean) | null = null
let levelProbe: (() => SpeakingLevels) | null = null
let mine: VoiceMeter | null = null
let mineSpeaking: SpeakingState = SILENT
let sampler: ReturnType<typeof setInterval> | undefined
let offGesture: (() => void) | undefined
let echoWarned = false

const notify = () => {
  listeners.tell()
}

function sinkHost(): HTMLElement {
  if (host) return host
  host = document.createElement('div')
  host.className = 'music-voice-sinks'
  host.ariaHidden = 'true'
  const hidden = { position: 'fixed', width: '0', height: '0', overflow: 'hidden', opacity: '0', pointerEvents: 'none' }
  Object.assign(host.style, hidden)
  document.body.append(host)
  return host
}

const isRefused = (nick: string) => gate?.(nick) === false

function applyVolume(nick: string): void {
  const { volume, muted } = prefs.get(nick)
  const isHeard = !deafened && !muted && !isRefused(nick)
  sinks.get(nick)?.setVolume(isHeard ? volume * masterVolume : 0, boosts)
}

function applyVolumes(): void {
  for (const nick of sinks.keys()) applyVolume(nick)
}

/** Waits for the user's next press while the browser holds back a voice. */
function followBlockedPlayback(): void {
  const isBlocked = [...sinks.values()].some(({ needsPlayback }) => needsPlayback)
  if (!isBlocked) {
    offGesture?.()
    offGesture = undefined
  } else
    offGesture ??= onUserGesture(() => {
      for (const sink of sinks.values()) sink.tryPlayback()
    })
}

function warnOfEcho(): void {
  const route = getCallRoute()
  if (echoWarned || route === 'bt') return
  echoWarned = true
  log.warn('music', 'voice boost above 100 % without headphones: possible echo', { route })
}

function dropSink(nick: string): void {
  sinks.get(nick)?.close()
  sinks.delete(nick)
}

function addSink(nick: string, stream: MediaStream): void {
  dropSink(nick)
  const sink: VoiceSink = new VoiceSink(sinkHost(), stream, {
    onTracks() {
      sink.refresh()
      applyVolume(nick)
    },
    onPlayback: followBlockedPlayback,
    onBoost: warnOfEcho,
  })
  sinks.set(nick, sink)
}

function readLevels(): SpeakingLevels | undefined {
  try {
    return levelProbe?.()
  } catch {
    return undefined
  }
}

function sampleSpeaking(): void {
  if (document.hidden) return
  const levels = readLevels()
  const now = Date.now()
  let changed = false
  const next = (was: SpeakingState, level: number, reported: number | null | undefined): SpeakingState => {
    const is = speakingHold(was, isSpeakingSample(level, reported ?? null), now)
    changed ||= is.speaking !== was.speaking
    return is
  }
  for (const [nick, sink] of sinks) sink.speaking = next(sink.speaking, sink.level(), levels?.remote.get(nick))
  if (mine) mineSpeaking = next(mineSpeaking, mine.level(), levels?.local)
  if (changed) notify()
}

function followSampling(): void {
  if (sinks.size > 0 || mine) sampler ??= setInterval(sampleSpeaking, SPEAKING_SAMPLE_MS)
  else {
    clearInterval(sampler)
    sampler = undefined
  }
}

/** Plays the voices of a cabin, each as loud as the user wants it, and tells who speaks. */
export const cabinVoiceMixer = {
  /** Told of each change of volumes and of who speaks; the answer unsubscribes. */
  on: listeners.subscribe,

  /** Whom to play, in place of those before. */
  update(voices: readonly { nick: string; stream: MediaStream }[]): void {
    const nicks = new Set(voices.map(({ nick }) => nick))
    for (const nick of sinks.keys()) if (!nicks.has(nick)) dropSink(nick)
    for (const { nick, stream } of voices) {
      const known = sinks.get(nick)
      if (known?.stream === stream) known.refresh()
      else addSink(nick, stream)
    }
    applyVolumes()
    followBlockedPlayback()
    followSampling()
  },

  /** What the connections say of the voices' loudness. */
  bindSpeakingLevels(probe: () => SpeakingLevels): void {
    levelProbe = probe
  },
  /** Measures the user's own voice; null ends it. */
  watchMine(stream: MediaStream | null): void {
    mine?.close()
    mineSpeaking = SILENT
    const [track] = stream?.getAudioTracks() ?? []
    mine = track ? voiceMeter(track) : null
    followSampling()
  },

  getUserPrefs: prefs.get,
  setUserPrefs(nick: string, change: Partial<CabinPerson>): void {
    prefs.set(nick, change)
    applyVolume(nick)
    notify()
  },
  /** Saves at once what would be saved in a moment. */
  flushSaved: prefs.save,

  get isDeafened(): boolean {
    return deafened
  },
  /** Nobody is heard; who speaks is still shown. */
  setDeafened(on: boolean): void {
    deafened = on
    applyVolumes()
    notify()
  },
  /** Whom the cabin's moderation lets speak; null: everybody. */
  setModerationGate(next: ((nick: string) => boolean) | null): void {
    gate = next
    applyVolumes()
    notify()
  },
  /** 0 to 1, for all voices. */
  setMasterVolume(level: number): void {
    masterVolume = Math.min(1, Math.max(0, Number.isFinite(level) ? level : 1))
    applyVolumes()
  },

  isSpeaking: (nick: string): boolean => sinks.get(nick)?.speaking.speaking ?? false,
  get amISpeaking(): boolean {
    return mineSpeaking.speaking
  },
  speakingSet: (): Set<string> =>
    new Set([...sinks].filter(([nick, { speaking }]) => speaking.speaking && !isRefused(nick)).map(([nick]) => nick)),

  peekAudioElement: (nick: string): HTMLAudioElement | null => sinks.get(nick)?.el ?? null,
  peekPlaybackDiagnostics(nick: string): VoicePlaybackDiagnostics {
    const el = sinks.get(nick)?.el
    const finite = (value = 0) => (Number.isFinite(value) ? value : 0)
    return {
      present: Boolean(el),
      paused: el?.paused ?? true,
      muted: el?.muted ?? false,
      volume: finite(el?.volume),
      readyState: el?.readyState ?? 0,
      currentTime: finite(el?.currentTime),
      errorCode: el?.error?.code ?? null,
    }
  },

  /** The cabin closes: nothing sounds, and the next one begins anew. */
  reset(): void {
    prefs.save()
    prefs.endVisit()
    for (const nick of sinks.keys()) dropSink(nick)
    followBlockedPlayback()
    echoWarned = deafened = false
    gate = null
    cabinVoiceMixer.watchMine(null)
    boosts.close()
    notify()
  },
}

export type CabinVoiceMixer = typeof cabinVoiceMixer
