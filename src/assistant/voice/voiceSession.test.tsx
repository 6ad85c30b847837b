import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { startVoiceCapture } from '@/assistant/voice/capture'
import type { FromSpeechWorker, ToSpeechWorker } from '@/assistant/voice/speechMessages'
import { startVoiceSession, type VoiceSessionOptions } from '@/assistant/voice/voiceSession'
import { finishDictation, stopVoice, type VoiceMode, voiceStateStore } from '@/assistant/voice/voiceState'
import { getLocalErrors } from '@/core/log/errorJournal'

type CaptureArguments = Parameters<typeof startVoiceCapture>
const microphone = vi.hoisted(() => ({
  opens: undefined as unknown as (...args: unknown[]) => Promise<() => void>,
}))
vi.mock('@/assistant/voice/capture', () => ({
  canCaptureVoice: () => true,
  startVoiceCapture: (...args: unknown[]) => microphone.opens(...args),
}))
vi.mock('@/assistant/voice/loadModel', () => ({ isModelPinned: () => true }))

class ScriptedWorker {
  static last: ScriptedWorker
  onmessage: ((event: { data: FromSpeechWorker }) => void) | null = null
  onerror: ((event: Event) => void) | null = null
  told: ToSpeechWorker['type'][] = []
  terminate = vi.fn()
  constructor() {
    ScriptedWorker.last = this
  }
  postMessage({ type }: ToSpeechWorker): void {
    this.told.push(type)
  }
  say(data: FromSpeechWorker): void {
    this.onmessage?.({ data })
  }
}

let capture: CaptureArguments
const closeMicrophone = vi.fn()
let allowed = true
const heard: string[] = []
const phase = () => voiceStateStore.getState().phase
const note = () => voiceStateStore.getState().note

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('Worker', ScriptedWorker)
  allowed = true
  heard.length = 0
  closeMicrophone.mockClear()
  microphone.opens = (...args) => {
    capture = args as CaptureArguments
    return Promise.resolve(closeMicrophone)
  }
})
afterEach(() => {
  stopVoice()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

async function begin(mode: VoiceMode, options: Partial<VoiceSessionOptions> = {}): Promise<ScriptedWorker> {
  startVoiceSession(mode, {
    canListen: () => allowed,
    onWake: () => heard.push('!'),
    onCommand: (text) => heard.push(text),
    ...options,
  })
  await vi.advanceTimersByTimeAsync(0)
  ScriptedWorker.last.say({ type: 'ready' })
  return ScriptedWorker.last
}
const frames = (count: number, level: number) => {
  for (let at = 0; at < count; at++) capture[1](new Float32Array(3200).fill(level))
}
/** Speaks, and lets the worker take it in and answer. */
function say(worker: ScriptedWorker, text: string): void {
  frames(2, 0.1)
  frames(3, 0)
  for (let at = 0; at < 5; at++) worker.say({ type: 'accepted' })
  worker.say({ type: 'result', text })
}

describe('the wake phrase', () => {
  test('waits for a command, and gives up after nine seconds', async () => {
    const worker = await begin('wake')
    frames(20, 0)
    expect(worker.told).toEqual(['start']) // silence stays where it is
    say(worker, 'привет всем')
    expect(phase()).toBe('waiting')
    say(worker, 'хэй тре')
    expect(phase()).toBe('command')
    vi.advanceTimersByTime(9000)
    expect([phase(), heard]).toEqual(['waiting', ['!']])
    say(worker, 'хэй тре')
    say(worker, 'который час')
    expect(heard).toEqual(['!', '!', 'который час'])
    expect(note()).toBe('Команда распознана. Проверьте текст.')
    expect(closeMicrophone).toHaveBeenCalledOnce()
    expect(worker.terminate).toHaveBeenCalledOnce()
  })

  test('takes a command in one breath', async () => {
    say(await begin('wake'), 'хэй тре который час')
    expect([heard, phase()]).toEqual([['!', 'который час'], 'off'])
  })

  test('a noisy room ends no command phase for ever', async () => {
    const worker = await begin('wake')
    say(worker, 'хэй тре')
    for (let round = 0; round < 3; round++) {
      for (let at = 0; at < 36; at++) {
        frames(1, 0.05)
        worker.say({ type: 'accepted' })
      }
      worker.say({ type: 'result', text: '' })
    }
    vi.advanceTimersByTime(9000)
    expect(phase()).toBe('waiting')
  })

  test('a note goes on as a dictation', async () => {
    const dictated: string[] = []
    const worker = await begin('wake', { continueWithDictation: () => (text) => dictated.push(text) })
    say(worker, 'хэй тре создай заметку дела')
    expect(voiceStateStore.getState()).toMatchObject({ phase: 'command', mode: 'dictation' })
    say(worker, ' молоко ')
    vi.advanceTimersByTime(15_000)
    expect([dictated, heard, note()]).toEqual([['молоко'], [], 'Диктовка завершена.'])
  })
})

describe('dictation', () => {
  const literal = { transcript: 'literal', continuous: true } as const

  test.each([
    ['который час', {}, ['который час'], 'Команда распознана. Проверьте текст.'],
    ['', {}, [], 'Не удалось распознать команду. Попробуйте ещё раз.'],
    ['Да,  да.', { transcript: 'literal' } as const, ['Да, да.'], 'Речь распознана.'],
    [' ', { transcript: 'literal' } as const, [], 'Слова не распознаны. Попробуйте ещё раз.'],
  ])('"%s" %o', async (text, options, texts, outcome) => {
    say(await begin('dictation', options), text)
    expect([heard, note(), phase()]).toEqual([texts, outcome, 'off'])
  })

  test('ends when nobody speaks', async () => {
    await begin('dictation')
    vi.advanceTimersByTime(9000)
    expect(note()).toBe('Не услышал фразу. Попробуйте ещё раз.')
  })

  test('keeps what is said while a phrase is decoded', async () => {
    const worker = await begin('dictation', literal)
    frames(2, 0.1)
    frames(3, 0)
    frames(2, 0.1) // the next phrase begins already
    expect(worker.told.filter((type) => type === 'audio')).toHaveLength(5)
    for (let at = 0; at < 5; at++) worker.say({ type: 'accepted' })
    worker.say({ type: 'result', text: 'молоко' })
    expect(worker.told.filter((type) => type === 'audio')).toHaveLength(7)
    finishDictation()
    expect(phase()).toBe('decoding')
    worker.say({ type: 'result', text: 'хлеб' })
    expect([heard, note()]).toEqual([['молоко', 'хлеб'], 'Диктовка завершена.'])
  })

  test('finished without a word', async () => {
    await begin('dictation', literal)
    finishDictation()
    expect(note()).toBe('Слова не распознаны.')
  })
})

describe('failures', () => {
  test.each<[string, (worker: ScriptedWorker) => void, string]>([
    ['a stage', (worker) => worker.say({ type: 'error', stage: 'model' }), 'Не удалось загрузить русскую модель.'],
    ['a lost microphone', () => capture[2](), 'Микрофон ТРЕ отключился.'],
    ['a worker that takes nothing in', () => frames(9, 0.1), 'Попробуйте продиктовать короткую команду.'],
    [
      'no answer',
      () => {
        frames(1, 0.1)
        frames(3, 0)
        vi.advanceTimersByTime(8000)
      },
      'Распознавание заняло слишком много времени.',
    ],
    [
      'a broken script',
      (worker) => worker.onerror?.(new Event('error')),
      'Голосовой модуль не запустился. Введите команду текстом.',
    ],
  ])('%s', async (_what, happen, text) => {
    const worker = await begin('wake')
    happen(worker)
    expect(phase()).toBe('error')
    expect(note()).toContain(text)
    expect(closeMicrophone).toHaveBeenCalledOnce()
    expect(getLocalErrors()[0]).toMatchObject({ area: 'tre', code: 'voice' })
  })

  test('a refused microphone', async () => {
    microphone.opens = () => Promise.reject(new DOMException('no', 'NotAllowedError'))
    await begin('wake')
    expect(note()).toBe('Разрешите доступ к микрофону для голосовых команд.')
  })

  test('a slow line may take its time, a dead one not', async () => {
    startVoiceSession('wake', { canListen: () => true, onWake: () => {}, onCommand: () => {} })
    await vi.advanceTimersByTimeAsync(100_000)
    ScriptedWorker.last.say({ type: 'progress', loaded: 5, total: 8 })
    expect(note()).toBe('Загружаем русскую модель · 62%')
    await vi.advanceTimersByTimeAsync(100_000)
    expect(phase()).toBe('loading')
    await vi.advanceTimersByTimeAsync(20_000)
    expect(note()).toBe('Не удалось подготовить голосовой режим вовремя.')
  })

  test('whoever may not listen any more stops, also before the microphone opened', async () => {
    const worker = await begin('wake')
    allowed = false
    frames(1, 0)
    expect(voiceStateStore.getState()).toEqual({ phase: 'off', note: '' })
    worker.say({ type: 'result', text: 'хэй тре который час' })
    expect(heard).toEqual([])
    allowed = true
    let grant!: (stop: () => void) => void
    microphone.opens = () => new Promise((resolve) => (grant = resolve))
    closeMicrophone.mockClear()
    await begin('wake')
    stopVoice()
    grant(closeMicrophone)
    await vi.advanceTimersByTimeAsync(0)
    expect(closeMicrophone).toHaveBeenCalledOnce()
    expect(phase()).toBe('off')
  })
})
