import { createOnlineRecognizer, initASRModule, type OnlineRecognizer } from '@sherpaw/asr'
import type { Bytes } from '@/core/bytes'

export const SPEECH_SAMPLE_RATE = 16_000

/** The ways in which recognisers write the wake phrase down. */
const HOTWORDS = ['хэй тре', 'хей тре', 'хэйтре', 'хейтре']

/** One utterance. */
export interface SpeechStream {
  accept: (samples: Float32Array) => void
  finishInput: () => void
  isReady: () => boolean
  decode: () => void
  text: () => unknown
  free: () => void
}

export interface SpeechRecognizer {
  /** Null when the engine refuses. */
  createStream: () => SpeechStream | null
  free: () => void
}

export interface SpeechEngine {
  /** Into the engine's own file system. */
  writeFile: (name: string, bytes: Bytes) => void
  /** Once the model's files are written. Null when the engine refuses; it may also throw. */
  createRecognizer: () => SpeechRecognizer | null
}

interface EngineModule {
  FS_createDataFile: (
    folder: string,
    name: string,
    bytes: Uint8Array,
    canRead: boolean,
    canWrite: boolean,
    canOwn: boolean,
  ) => void
}

const CONFIGURATION = {
  featConfig: { sampleRate: SPEECH_SAMPLE_RATE, featureDim: 80 },
  modelConfig: {
    transducer: { encoder: './encoder.onnx', decoder: './decoder.onnx', joiner: './joiner.onnx' },
    tokens: './tokens.txt',
    modelType: 'zipformer2',
    modelingUnit: 'bpe',
    bpeVocab: './bpe.vocab',
    numThreads: 1,
    provider: 'cpu',
    debug: 0,
  },
  decodingMethod: 'modified_beam_search',
  maxActivePaths: 4,
  hotwordsFile: './hotwords.txt',
  hotwordsScore: 4,
  enableEndpoint: 0, // the session decides where utterances end
}

/** Much of the program is only compiled when it runs: the first words would wait for that. */
function warmUp(recognizer: OnlineRecognizer): void {
  const stream = recognizer.createStream()
  if (!stream.handle) return
  stream.acceptWaveform(SPEECH_SAMPLE_RATE, new Float32Array(SPEECH_SAMPLE_RATE))
  stream.inputFinished()
  while (recognizer.isReady(stream)) recognizer.decode(stream)
  recognizer.getResult(stream)
  stream.free()
}

/** Loads the recogniser's program, which the browser compiles while it comes. */
export async function loadSpeechEngine(): Promise<SpeechEngine> {
  const module = (await initASRModule()) as EngineModule
  const writeFile = (name: string, bytes: Bytes) => module.FS_createDataFile('/', name, bytes, true, true, true)
  return {
    writeFile,
    createRecognizer() {
      writeFile('hotwords.txt', new TextEncoder().encode(HOTWORDS.map((word) => `${word}\n`).join('')))
      const recognizer = createOnlineRecognizer(module, structuredClone(CONFIGURATION)) // it writes into what it gets
      if (!recognizer.handle) return null
      warmUp(recognizer)
      return {
        createStream() {
          const stream = recognizer.createStream()
          if (!stream.handle) return null
          return {
            accept: (samples) => stream.acceptWaveform(SPEECH_SAMPLE_RATE, samples),
            finishInput: () => stream.inputFinished(),
            isReady: () => recognizer.isReady(stream),
            decode: () => recognizer.decode(stream),
            text: () => (recognizer.getResult(stream) as { text?: unknown }).text,
            free: () => stream.free(),
          }
        },
        free: () => recognizer.free(),
      }
    },
  }
}
