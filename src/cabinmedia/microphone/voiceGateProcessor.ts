import { VoiceGate, type VoiceGateSettings } from '@/cabinmedia/microphone/gateRule'

/* Runs on the audio engine's own thread. */

declare const sampleRate: number
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
type Options = { processorOptions: VoiceGateSettings }
declare function registerProcessor(name: string, processor: new (options: Options) => AudioWorkletProcessor): void

export default class CabinVoiceGate extends AudioWorkletProcessor {
  readonly #gate: VoiceGate
  #isOpen = true

  constructor({ processorOptions }: Options) {
    super()
    this.#gate = new VoiceGate(sampleRate, processorOptions)
    this.port.onmessage = ({ data }: MessageEvent<VoiceGateSettings | null>) => {
      if (data) this.#gate.configure(data)
      else this.#isOpen = false
    }
  }

  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    const level = input?.[0] && output?.[0] ? this.#gate.process(input[0], output[0]) : null
    if (level) this.port.postMessage(level)
    return this.#isOpen
  }
}

registerProcessor('cabin-voice-gate', CabinVoiceGate)
