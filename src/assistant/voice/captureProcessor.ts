import { chunkCutter, voiceResampler } from '@/assistant/voice/resample'

/* Runs on the audio engine's own thread. */

declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare const sampleRate: number
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

/** Cuts the microphone's sound into chunks for the speech worker. */
export default class TreVoiceCapture extends AudioWorkletProcessor {
  readonly #cutter = chunkCutter((chunk) => this.port.postMessage(chunk, [chunk.buffer]))
  readonly #resample = voiceResampler(sampleRate, this.#cutter.take)

  constructor() {
    super()
    this.port.onmessage = ({ data }) => {
      if (data === 'received') this.#cutter.received()
    }
  }

  process([input]: Float32Array[][]): boolean {
    const channel = input?.[0]
    if (channel) this.#resample(channel)
    return true
  }
}

registerProcessor('tre-voice-capture', TreVoiceCapture)
