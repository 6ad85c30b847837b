import { SoundWindows } from '@/music/recognition/soundWindows'

/* Runs on the audio engine's own thread. */

declare const sampleRate: number
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(
  name: string,
  processor: new (options: { processorOptions: { rate: number } }) => AudioWorkletProcessor,
): void

export default class TresicRecognitionCapture extends AudioWorkletProcessor {
  readonly #windows: SoundWindows

  constructor({ processorOptions: { rate } }: { processorOptions: { rate: number } }) {
    super()
    this.#windows = new SoundWindows(rate, sampleRate, (window) => this.port.postMessage(window, [window.buffer]))
  }

  process([input]: Float32Array[][]): boolean {
    const [sound] = input ?? []
    if (sound) this.#windows.push(sound)
    return true
  }
}

registerProcessor('tresic-recognition', TresicRecognitionCapture)
