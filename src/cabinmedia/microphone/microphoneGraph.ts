import type { VoiceGateSettings } from '@/cabinmedia/microphone/gateRule'
import processorUrl from '@/cabinmedia/microphone/voiceGateProcessor?worker&url'
import { onUserGesture } from '@/cabinmedia/userGesture'

const GLIDE_S = 0.015
/** A gate that hasn't ended when its context closes keeps the whole graph in memory. */
const GATE_ENDS_MS = 200

/** The way of a microphone through the audio engine: a gate, where there is one, then a gain. */
export class MicrophoneGraph {
  readonly context = new AudioContext()
  readonly destination: MediaStreamAudioDestinationNode
  /** What comes out. */
  readonly track: MediaStreamTrack
  readonly #source: MediaStreamAudioSourceNode
  readonly #gain: GainNode
  readonly #offGesture: () => void
  #gate: AudioWorkletNode | null = null

  /** Throws without an audio engine. */
  constructor(input: MediaStreamTrack, gain: number, onChange: () => void) {
    const { context } = this
    try {
      this.destination = context.createMediaStreamDestination()
      const [track] = this.destination.stream.getAudioTracks()
      if (!track) throw new Error('No microphone output')
      this.track = track
      track.enabled = false
      this.#source = context.createMediaStreamSource(new MediaStream([input]))
      this.#gain = new GainNode(context, { gain })
      this.#source.connect(this.#gain).connect(this.destination)
    } catch (error) {
      context.close().catch(() => {})
      throw error
    }
    context.onstatechange = this.track.onended = onChange
    let waking = false
    this.#offGesture = onUserGesture(() => {
      if (waking || context.state !== 'suspended') return
      waking = true
      context.resume().then(
        () => (waking = false),
        () => (waking = false),
      )
    })
  }

  get isRunning(): boolean {
    return this.context.state === 'running' && this.track.readyState === 'live'
  }

  get gate(): AudioWorkletNode | null {
    return this.#gate
  }

  /** Throws where the audio engine refuses. */
  setGain(gain: number): void {
    const { currentTime } = this.context
    this.#gain.gain.cancelScheduledValues(currentTime)
    this.#gain.gain.setTargetAtTime(gain, currentTime, GLIDE_S)
  }

  /** Null when nobody waits for it any more. Rejects where the browser has no processors. */
  async makeGate(settings: () => VoiceGateSettings, isWanted: () => boolean): Promise<AudioWorkletNode | null> {
    await this.context.audioWorklet.addModule(processorUrl)
    if (!isWanted()) return null
    return new AudioWorkletNode(this.context, 'cabin-voice-gate', {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      channelCount: 1,
      channelCountMode: 'explicit',
      processorOptions: settings(),
    })
  }

  insertGate(gate: AudioWorkletNode): void {
    this.#gate = gate
    this.#source.connect(gate).connect(this.#gain)
    this.#source.disconnect(this.#gain)
  }

  /** The voice goes on without it. */
  removeGate(): void {
    if (!this.#gate) return
    this.#source.connect(this.#gain)
    this.#source.disconnect(this.#gate)
    this.#closeGate()
  }

  #closeGate(): void {
    this.#gate?.port.postMessage(null)
    this.#gate?.disconnect()
    this.#gate = null
  }

  close(): void {
    const { context, track } = this
    this.#offGesture()
    context.onstatechange = track.onended = null
    track.enabled = false
    track.stop()
    this.#closeGate()
    for (const node of [this.#source, this.#gain, this.destination]) node.disconnect()
    setTimeout(() => void context.close().catch(() => {}), GATE_ENDS_MS)
  }
}
