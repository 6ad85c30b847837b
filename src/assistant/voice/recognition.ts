import { WAKE_INPUT_MAX_CHARS } from '@/assistant/commands/limits'
import type { loadVoiceModel } from '@/assistant/voice/loadModel'
import {
  SPEECH_SAMPLE_RATE,
  type SpeechEngine,
  type SpeechRecognizer,
  type SpeechStream,
} from '@/assistant/voice/speechEngine'
import type { FromSpeechWorker, SpeechStage, ToSpeechWorker } from '@/assistant/voice/speechMessages'

const MAX_MESSAGE_SAMPLES = SPEECH_SAMPLE_RATE
const MAX_UTTERANCE_SAMPLES = 9 * SPEECH_SAMPLE_RATE
const DECODE_STEP_LIMIT = 500

interface Parts {
  loadEngine: () => Promise<SpeechEngine>
  loadModel: typeof loadVoiceModel
}

/** The speech worker's whole work: takes its messages and posts the answers. After an "error" it stays silent. */
export function speechRecognition(
  post: (message: FromSpeechWorker) => void,
  { loadEngine, loadModel }: Parts,
): (message: ToSpeechWorker) => void {
  let started = false
  let failed = false
  let recognizer: SpeechRecognizer | undefined
  let stream: SpeechStream | undefined
  let fed = 0

  function fail(stage: SpeechStage): void {
    if (failed) return
    failed = true
    try {
      stream?.free()
      recognizer?.free()
    } catch {
      // An engine that ended its own program frees nothing.
    }
    post({ type: 'error', stage })
  }

  async function prepare(): Promise<void> {
    let stage: SpeechStage = 'engine'
    try {
      const engine = await loadEngine()
      stage = 'model'
      await loadModel(engine.writeFile, (loaded, total) => post({ type: 'progress', loaded, total }))
      stage = 'engine'
      recognizer = engine.createRecognizer() ?? undefined
      if (!recognizer) throw new Error('no recogniser')
      post({ type: 'ready' })
    } catch {
      fail(stage)
    }
  }

  function decodeReady(current: SpeechStream): void {
    for (let step = 0; current.isReady(); step++) {
      if (step === DECODE_STEP_LIMIT) throw new Error('decoding finds no end')
      current.decode()
    }
  }

  function hear(samples: unknown, current: SpeechRecognizer): void {
    if (!(samples instanceof Float32Array) || samples.length === 0 || samples.length > MAX_MESSAGE_SAMPLES)
      throw new Error('no audio')
    if (fed + samples.length > MAX_UTTERANCE_SAMPLES) throw new Error('the utterance is too long')
    stream ??= current.createStream() ?? undefined
    if (!stream) throw new Error('no stream')
    fed += samples.length
    stream.accept(samples)
    decodeReady(stream)
    post({ type: 'accepted' })
  }

  function finishUtterance(): string {
    if (!stream) return ''
    stream.accept(new Float32Array(SPEECH_SAMPLE_RATE)) // the last words come out with the silence after them
    stream.finishInput()
    decodeReady(stream)
    const text = stream.text()
    stream.free()
    stream = undefined
    fed = 0
    return typeof text === 'string' ? text.slice(0, WAKE_INPUT_MAX_CHARS) : ''
  }

  return (message) => {
    if (failed) return
    if (message.type === 'start') {
      if (!started) void prepare()
      started = true
      return
    }
    if (!recognizer) return
    try {
      if (message.type === 'audio') hear(message.samples, recognizer)
      else post({ type: 'result', text: finishUtterance() })
    } catch {
      fail('decode')
    }
  }
}
