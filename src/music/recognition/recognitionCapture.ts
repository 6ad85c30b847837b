import { musicContextOrNull } from '@/music/player/musicContext'
import processorUrl from '@/music/recognition/captureProcessor?worker&url'
import { RECOGNITION_SAMPLE_RATE } from '@/music/recognition/fingerprint'

const WINDOW_SAMPLES = 7 * RECOGNITION_SAMPLE_RATE

const loads = new WeakMap<AudioContext, Promise<void>>()

function loadProcessor(context: AudioContext): Promise<void> {
  const known = loads.get(context)
  if (known) return known
  const load = context.audioWorklet.addModule(processorUrl)
  loads.set(context, load)
  load.catch(() => loads.delete(context)) // the next try loads it anew
  return load
}

interface RecognitionCapture {
  /** Listens to another stream. False: it can't, or something else came meanwhile. */
  setSource(stream: MediaStream): Promise<boolean>
  disconnect(): void
}

/** Hands out the last seconds of a stream again and again. */
export function recognitionCapture(
  onWindow: (samples: Float32Array<ArrayBuffer>) => void,
  onError: () => void,
): RecognitionCapture {
  let turn = 0
  let undo: (() => void)[] = []
  const disconnect = () => {
    turn++
    for (const step of undo.splice(0)) step()
  }
  return {
    disconnect,
    async setSource(stream) {
      disconnect()
      const mine = turn
      const context = musicContextOrNull()
      if (!context || context.state === 'closed' || context.sampleRate < RECOGNITION_SAMPLE_RATE) return false
      try {
        await loadProcessor(context)
        if (mine !== turn) return false
        const source = context.createMediaStreamSource(stream)
        const node = new AudioWorkletNode(context, 'tresic-recognition', {
          numberOfInputs: 1,
          numberOfOutputs: 1,
          outputChannelCount: [1],
          channelCount: 1,
          channelCountMode: 'explicit',
          processorOptions: { rate: RECOGNITION_SAMPLE_RATE },
        })
        const silence = new GainNode(context, { gain: 0 }) // a graph that leads nowhere may stand still
        undo = [
          () => {
            node.onprocessorerror = node.port.onmessage = null
            source.disconnect()
            node.disconnect()
            silence.disconnect()
          },
        ]
        node.onprocessorerror = () => {
          if (mine !== turn) return
          disconnect()
          onError()
        }
        node.port.onmessage = ({ data }: MessageEvent<unknown>) => {
          if (mine === turn && data instanceof Float32Array && data.length === WINDOW_SAMPLES)
            onWindow(data as Float32Array<ArrayBuffer>)
        }
        source.connect(node).connect(silence).connect(context.destination)
        return true
      } catch {
        if (mine === turn) disconnect()
        return false
      }
    },
  }
}
