import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { loadVoiceModel, type ModelFile, readModelFile } from '@/assistant/voice/loadModel'
import { speechRecognition } from '@/assistant/voice/recognition'
import { loadSpeechEngine, type SpeechEngine, type SpeechStream } from '@/assistant/voice/speechEngine'
import type { FromSpeechWorker } from '@/assistant/voice/speechMessages'
import { type Bytes, toHex } from '@/core/bytes'
import { speak } from '../../../e2e/support/tones/toneVoice'

const FILES = import.meta.glob<string>('/e2e/support/tones/*.{onnx,txt,vocab}', {
  query: '?url&inline',
  import: 'default',
  eager: true,
})
const model = new Map<string, Bytes>()
beforeAll(async () => {
  for (const [path, data] of Object.entries(FILES))
    model.set(path.split('/').at(-1)!, new Uint8Array(await (await fetch(data)).arrayBuffer()))
})
const loadToneModel: typeof loadVoiceModel = async (write) => {
  for (const [name, bytes] of model) write(name, bytes)
}

/** A worker's inside, and what it answered so far. */
function listen(loadEngine: () => Promise<SpeechEngine>, loadModel = loadToneModel) {
  const answers: FromSpeechWorker[] = []
  const take = speechRecognition((answer) => answers.push(answer), { loadEngine, loadModel })
  const hear = (samples: Float32Array<ArrayBuffer>) => {
    for (let at = 0; at < samples.length; at += 3200) take({ type: 'audio', samples: samples.slice(at, at + 3200) })
    take({ type: 'flush' })
  }
  return { answers, take, hear }
}
const quiet = new Float32Array(3200)

test('the engine hears what the tones say', async () => {
  const { answers, take, hear } = listen(loadSpeechEngine)
  take({ type: 'audio', samples: quiet }) // nobody listens yet
  take({ type: 'start' })
  take({ type: 'start' })
  await vi.waitFor(() => expect(answers).toEqual([{ type: 'ready' }]), 30_000)
  take({ type: 'flush' })
  const said = ['хэй тре', 'хэй тре создай заметку дела', 'молоко', 'хейтре который час']
  for (const text of said) hear(speak(text, text === 'молоко' ? 0.03 : 0.5))
  expect(answers.filter(({ type }) => type === 'result')).toEqual(
    ['', ...said].map((text) => ({ type: 'result', text })),
  )
})

describe('a worker that fails says so once', () => {
  const stream: SpeechStream = {
    accept: () => {},
    finishInput: () => {},
    isReady: () => false,
    decode: () => {},
    text: () => 'x'.repeat(500),
    free: () => {},
  }
  const engine = (made: SpeechStream | null = stream): SpeechEngine => ({
    writeFile: () => {},
    createRecognizer: () => ({ createStream: () => made, free: () => {} }),
  })
  const ready = async (made?: SpeechStream | null) => {
    const worker = listen(() => Promise.resolve(engine(made)))
    worker.take({ type: 'start' })
    await vi.waitFor(() => expect(worker.answers).toHaveLength(1))
    return worker
  }

  test.each<[string, () => Promise<SpeechEngine>, typeof loadVoiceModel | undefined, string]>([
    ['no engine', () => Promise.reject(new Error('gone')), undefined, 'engine'],
    ['no model', () => Promise.resolve(engine()), () => Promise.reject(new Error('gone')), 'model'],
    ['no recogniser', () => Promise.resolve({ ...engine(), createRecognizer: () => null }), undefined, 'engine'],
  ])('%s', async (_what, loadEngine, loadModel, stage) => {
    const { answers, take } = listen(loadEngine, loadModel)
    take({ type: 'start' })
    await vi.waitFor(() => expect(answers).toEqual([{ type: 'error', stage }]))
  })

  test.each<[string, SpeechStream | null | undefined, unknown[]]>([
    ['no audio', undefined, [[0, 1]]],
    ['empty audio', undefined, [new Float32Array(0)]],
    ['too much at once', undefined, [new Float32Array(16_001)]],
    ['more than nine seconds', undefined, Array.from({ length: 10 }, () => new Float32Array(16_000))],
    ['no stream', null, [quiet]],
    ['no end of decoding', { ...stream, isReady: () => true }, [quiet]],
  ])('%s', async (_what, made, pieces) => {
    const { answers, take } = await ready(made)
    for (const samples of pieces) take({ type: 'audio', samples: samples as Float32Array<ArrayBuffer> })
    take({ type: 'flush' })
    expect(answers.filter(({ type }) => type !== 'accepted').slice(1)).toEqual([{ type: 'error', stage: 'decode' }])
  })

  test('a text is cut to what a command may have', async () => {
    const { answers, hear } = await ready()
    hear(quiet)
    expect(answers.at(-1)).toEqual({ type: 'result', text: 'x'.repeat(380) })
  })
})

describe("the model's files", () => {
  const text = new TextEncoder().encode('хэй')
  let file: ModelFile
  beforeAll(async () => {
    const sha256 = toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', text)))
    file = { name: 'tokens.txt', path: 'lang/tokens.txt', size: text.length, sha256 }
  })
  afterEach(() => vi.unstubAllGlobals())

  test.each([
    ['a page instead', new Response('<html>', { status: 404 })],
    ['too little', new Response(text.slice(1))],
    ['too much', new Response('хэй!')],
    ['other bytes', new Response('хей')],
  ])('are refused: %s', async (_what, response) => {
    await expect(readModelFile(response, file, () => {})).rejects.toThrow()
  })

  test('are given up when the host never answers', async () => {
    vi.useFakeTimers()
    vi.stubGlobal(
      'fetch',
      (_url: string, { signal }: RequestInit) =>
        new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
    )
    const refused = expect(
      loadVoiceModel(
        () => {},
        () => {},
        { address: 'https://models.test/', files: [file] },
      ),
    ).rejects.toThrow()
    await vi.advanceTimersByTimeAsync(100_000)
    await refused
    vi.useRealTimers()
  })

  test('come from the cache, unless that is damaged', async () => {
    const kept = new Map<string, Uint8Array<ArrayBuffer>>()
    vi.stubGlobal('caches', {
      open: () =>
        Promise.resolve({
          match: (url: string) => Promise.resolve(kept.has(url) ? new Response(kept.get(url)) : undefined),
          delete: (url: string) => Promise.resolve(kept.delete(url)),
          put: async (url: string, response: Response) =>
            void kept.set(url, new Uint8Array(await response.arrayBuffer())),
        }),
    })
    const fetched = vi.fn(() => Promise.resolve(new Response(text)))
    vi.stubGlobal('fetch', fetched)
    const written: string[] = []
    const load = () =>
      loadVoiceModel(
        (_name, bytes) => written.push(new TextDecoder().decode(bytes)),
        () => {},
        {
          address: 'https://models.test/ru/',
          files: [file],
        },
      )
    await load()
    await load()
    expect(fetched).toHaveBeenCalledOnce()
    kept.set('https://models.test/ru/lang/tokens.txt', new TextEncoder().encode('хей'))
    await load()
    expect(fetched).toHaveBeenCalledTimes(2)
    fetched.mockResolvedValue(new Response('хей'))
    kept.clear()
    await expect(load()).rejects.toThrow()
    expect(kept.size).toBe(0)
    expect(written).toEqual(['хэй', 'хэй', 'хэй'])
  })
})
