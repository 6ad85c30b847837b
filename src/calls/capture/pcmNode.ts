import processorUrl from '@/calls/capture/displayPcmProcessor?worker&url'

export const DISPLAY_PCM_SAMPLE_RATE = 48_000

export const loadPcmProcessor = (context: BaseAudioContext): Promise<void> =>
  context.audioWorklet.addModule(processorUrl)

/** Plays what `sendPcm` gives it. The processor must be loaded. */
export const pcmNode = (context: BaseAudioContext): AudioWorkletNode =>
  new AudioWorkletNode(context, 'tremzor-display-pcm', {
    numberOfInputs: 0,
    numberOfOutputs: 1,
    outputChannelCount: [2],
  })

/** Leads a node's sound into a stream. */
export function soundStream(context: AudioContext, node: AudioNode) {
  const output = context.createMediaStreamDestination()
  const silence = new GainNode(context, { gain: 0 }) // a graph that leads nowhere may stand still
  node.connect(output)
  node.connect(silence).connect(context.destination)
  return {
    stream: output.stream,
    end() {
      node.disconnect()
      silence.disconnect()
      for (const track of output.stream.getTracks()) track.stop()
    },
  }
}

/** Samples need an even place, which a chunk's bytes may not have: they are copied. */
export function sendPcm(node: AudioWorkletNode, channel: unknown, pcm: unknown): void {
  if (!Number.isInteger(channel) || (channel as number) < 0 || (channel as number) > 3) return
  const view = ArrayBuffer.isView(pcm) ? new Uint8Array(pcm.buffer, pcm.byteOffset, pcm.byteLength) : pcm
  if (!(view instanceof Uint8Array || view instanceof ArrayBuffer) || view.byteLength < 4) return
  const copy = new Uint8Array(view).slice().buffer
  node.port.postMessage({ channel, pcm: copy }, [copy])
}
