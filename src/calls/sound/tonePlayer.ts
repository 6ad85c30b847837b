import { soonest } from '@/core/notify/soundContext'
import { systemSoundGain, useSettings } from '@/core/settings/settingsStore'
import { CALL_TONES, type CallTone, type ToneNote } from '@/calls/sound/callTones'
import { toneContext } from '@/calls/sound/toneContext'

/** Gains move exponentially, so they can't begin or end at nothing. */
const SILENCE = 0.0001
const SHORTEST_MS = 650
/** Who comes is heard a little to the left, who goes to the right. */
const SIDES: Partial<Record<CallTone, number>> = { joined: -0.28, left: 0.28 }

const within01 = (value: number) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0)

/** How loud people hear others come into a cabin and leave it, from 0 to 1. */
export const cabinPresenceVolume = (): number => within01((useSettings.getState().cabinPresenceVolume ?? 100) / 100)

interface ToneOptions {
  /** From 0 to 1. */
  volume?: () => number
  /** The gain at full volume. */
  peak?: number
}

const playing = new Set<CallTonePlayer>()

/** Plays one tone at a time, and follows the volume while it does. */
export class CallTonePlayer {
  private readonly volume: () => number
  private readonly peak: number
  private stopTone: (() => void) | undefined
  private master: GainNode | undefined

  constructor({ volume, peak = 0.13 }: ToneOptions = {}) {
    this.volume = volume ?? (() => useSettings.getState().ringVolume / 100)
    this.peak = peak
  }

  level(): number {
    return within01(this.volume()) * systemSoundGain(useSettings.getState())
  }

  ready(): boolean {
    return toneContext() !== undefined && this.level() > 0
  }

  /** False when nothing sounds. */
  play(tone: CallTone): boolean {
    this.stop()
    const context = toneContext()
    if (!context || this.level() <= 0) return false
    try {
      this.start(context, tone)
      return true
    } catch {
      this.stop() // the engine was closed meanwhile
      return false
    }
  }

  private start(context: AudioContext, tone: CallTone): void {
    const notes: readonly ToneNote[] = CALL_TONES[tone]
    const now = soonest(context)
    const master = (this.master = context.createGain())
    const nodes: AudioNode[] = [master]
    const oscillators: OscillatorNode[] = []
    const end = Math.max(...notes.map(({ at, length }) => at + length))
    const unsubscribe = useSettings.subscribe(() => this.refresh())
    const lateMs = (now - context.currentTime) * 1000
    const timer = setTimeout(() => this.stop(), lateMs + Math.max(SHORTEST_MS, Math.ceil((end + 0.05) * 1000)))
    this.stopTone = () => {
      clearTimeout(timer)
      unsubscribe()
      for (const oscillator of oscillators) oscillator.stop()
      for (const node of nodes) node.disconnect()
    }
    playing.add(this)

    master.gain.setValueAtTime(this.peak * this.level(), now)
    const side = SIDES[tone]
    if (side === undefined) master.connect(context.destination)
    else {
      const panner = context.createStereoPanner()
      panner.pan.setValueAtTime(side, now)
      nodes.push(panner)
      master.connect(panner).connect(context.destination)
    }
    for (const { pitch, at, length, to } of notes) {
      const [begin, over] = [now + at, now + at + length]
      const gain = context.createGain()
      gain.gain.setValueAtTime(SILENCE, begin)
      gain.gain.exponentialRampToValueAtTime(0.7, begin + 0.018)
      gain.gain.exponentialRampToValueAtTime(SILENCE, over)
      const oscillator = context.createOscillator()
      oscillator.frequency.setValueAtTime(pitch, begin)
      if (to) oscillator.frequency.exponentialRampToValueAtTime(to, over)
      nodes.push(gain, oscillator)
      oscillator.connect(gain).connect(master)
      oscillator.start(begin)
      oscillator.stop(over + 0.02)
      oscillators.push(oscillator)
    }
  }

  /** The volume may have changed. */
  refresh(): void {
    if (!this.master) return
    const context = toneContext()
    const level = this.level()
    if (!context || level <= 0) this.stop()
    else this.master.gain.setValueAtTime(this.peak * level, soonest(context))
  }

  stop(): void {
    const { stopTone } = this
    this.stopTone = undefined
    this.master = undefined
    playing.delete(this)
    try {
      stopTone?.()
    } catch {
      // Nothing sounds any more: the engine was closed.
    }
  }
}

/** The page is going, or sleeps from now on. */
export const stopAllTones = (): void => playing.forEach((player) => player.stop())
