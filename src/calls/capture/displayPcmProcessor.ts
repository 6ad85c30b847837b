import { StereoQueue } from '@/calls/capture/stereoQueue'

/* Runs on the audio engine's own thread, some 375 times a second: nothing is made while it plays. */

declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

const SOURCE_COUNT = 4

const clamp = (channel: Float32Array) => {
  for (let at = 0; at < channel.length; at++) channel[at] = Math.min(1, Math.max(-1, channel[at]!))
}

/** Mixes up to four sources of shell sound into one. */
export default class DisplayPcmProcessor extends AudioWorkletProcessor {
  readonly #queues = Array.from({ length: SOURCE_COUNT }, () => new StereoQueue())

  constructor() {
    super()
    this.port.onmessage = ({ data }: MessageEvent<{ channel?: unknown; pcm?: unknown } | null>) => {
      if (data?.pcm instanceof ArrayBuffer) this.#queues[data.channel as number]?.push(data.pcm)
    }
  }

  process(_inputs: unknown, [output]: Float32Array[][]): boolean {
    const [left, right] = output ?? []
    if (!left || !right) return true
    left.fill(0)
    right.fill(0)
    for (const queue of this.#queues) queue.mix(left, right)
    clamp(left)
    clamp(right)
    return true
  }
}

registerProcessor('tremzor-display-pcm', DisplayPcmProcessor)
