import type { AudioEngine } from '@/cabinmedia/mixer/audioEngine'
import { type VoiceBoost, voiceBoost } from '@/cabinmedia/mixer/voiceBoost'
import { type VoiceMeter, voiceMeter } from '@/cabinmedia/mixer/voiceMeter'
import { SILENT, type SpeakingState } from '@/cabinmedia/mixer/speaking'
import { splitVoiceVolume } from '@/cabinmedia/mixer/voiceVolume'
import { applyCallOutput, registerCallSink } from '@/calls/sound/callOutput'

interface SinkHooks {
  /** The stream's tracks changed. */
  onTracks(): void
  /** Whether it needs a press of the user may have changed. */
  onPlayback(): void
  /** Somebody gets louder than he comes. */
  onBoost(): void
}

const newElement = (host: Element, stream: MediaStream): HTMLAudioElement => {
  const element = new Audio()
  element.muted = element.autoplay = true
  element.setAttribute('playsinline', '')
  element.srcObject = stream
  host.append(element)
  return element
}

const removeElement = (element: HTMLAudioElement): void => {
  element.srcObject = null
  element.pause()
  element.remove()
}

/** Plays one member's voice. */
export class VoiceSink {
  readonly el: HTMLAudioElement
  readonly stream: MediaStream
  speaking: SpeakingState = SILENT
  /** The browser plays it only after a press of the user. */
  needsPlayback = false

  readonly #host: Element
  readonly #hooks: SinkHooks
  readonly #offOutput: () => void
  readonly #ended = new AbortController()
  #track: MediaStreamTrack | undefined
  #meter: VoiceMeter | null = null
  #boost: VoiceBoost | null = null
  /** Plays the voice silently while the boost is heard: a received track flows only into an element. */
  #keep: HTMLAudioElement | null = null
  /** The try that runs; an older one has nothing to say any more. */
  #playing: object | null = null

  constructor(host: Element, stream: MediaStream, hooks: SinkHooks) {
    this.stream = stream
    this.#host = host
    this.#hooks = hooks
    this.el = newElement(host, stream)
    this.#offOutput = registerCallSink(this.el)
    void applyCallOutput(this.el)
    const { signal } = this.#ended
    for (const change of ['addtrack', 'removetrack'])
      stream.addEventListener(change, () => hooks.onTracks(), { signal })
    for (const loaded of ['loadedmetadata', 'canplay'])
      this.el.addEventListener(loaded, () => this.tryPlayback(), { signal })
    this.refresh()
  }

  /** Follows the stream's first living voice. */
  refresh(): void {
    const track = this.stream.getAudioTracks().find(({ readyState }) => readyState !== 'ended')
    if (track !== this.#track) {
      this.#track = track
      if (!this.#boost) this.#play(this.stream)
    }
    if (this.#meter?.track !== track) {
      this.#meter?.close()
      this.#meter = track ? voiceMeter(track) : null
    }
    if (!track) this.#setNeedsPlayback(false)
    else this.tryPlayback()
  }

  level = (): number => this.#meter?.level() ?? 0

  setVolume(level: number, engine: AudioEngine): void {
    const { elVolume, gain } = splitVoiceVolume(level)
    const context = gain > 1 ? engine.running() : null
    if (context && this.#track) this.#boostTo(context, this.#track, gain)
    else this.#unboost()
    this.el.volume = elVolume
    this.el.muted = !(level > 0)
    this.tryPlayback() // some browsers stop what gets its sound back
  }

  #boostTo(context: AudioContext, track: MediaStreamTrack, gain: number): void {
    if (this.#boost?.track !== track) this.#closeBoost()
    try {
      if (!this.#boost) {
        this.#boost = voiceBoost(context, track, gain)
        this.#keep = newElement(this.#host, this.stream)
        this.#keep.play().catch(() => {})
        this.#hooks.onBoost()
        this.#play(this.#boost.stream)
      }
      this.#boost.setGain(gain)
    } catch {
      this.#unboost()
    }
  }

  #closeBoost(): void {
    this.#boost?.close()
    if (this.#keep) removeElement(this.#keep)
    this.#boost = this.#keep = null
  }

  #unboost(): void {
    this.#closeBoost()
    if (this.el.srcObject !== this.stream) this.#play(this.stream)
  }

  #play(stream: MediaStream): void {
    this.el.srcObject = stream
    this.#playing = null
    this.needsPlayback = true
    this.tryPlayback()
  }

  tryPlayback(): void {
    if (this.#ended.signal.aborted || this.#playing || !this.#track) return
    if (!this.el.paused && !this.needsPlayback) return
    const mine = (this.#playing = {})
    void Promise.resolve()
      .then(() => this.el.play())
      .then(
        () => this.el.paused,
        () => true,
      )
      .then((isBlocked) => {
        if (this.#playing !== mine) return
        this.#playing = null
        this.#setNeedsPlayback(isBlocked)
      })
  }

  #setNeedsPlayback(needs: boolean): void {
    this.needsPlayback = needs
    this.#hooks.onPlayback()
  }

  close(): void {
    this.#ended.abort()
    this.#playing = null
    this.#closeBoost()
    this.#offOutput()
    this.#meter?.close()
    removeElement(this.el)
  }
}
