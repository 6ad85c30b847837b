import { commandText, matchWakePhrase } from '@/assistant/commands/input'
import { canCaptureVoice, startVoiceCapture } from '@/assistant/voice/capture'
import { isModelPinned } from '@/assistant/voice/loadModel'
import type { FromSpeechWorker, ToSpeechWorker } from '@/assistant/voice/speechMessages'
import { levelOf, UtteranceMeter } from '@/assistant/voice/utterance'
import {
  runningVoice,
  setRunningVoice,
  stopVoice,
  type VoiceMode,
  type VoiceState,
  voiceStateStore,
} from '@/assistant/voice/voiceState'
import { dictatedText, progressText, voiceErrorTexts } from '@/assistant/voice/voiceTexts'
import { reportLocalError } from '@/core/log/errorJournal'
import { isRecording } from '@/core/recordings'

/** Frames that the worker hasn't taken in yet, and those that wait while it decodes. */
const VOICE_MAX_IN_FLIGHT = 8
const COMMAND_WINDOW_MS = 9000
const DICTATION_WINDOW_MS = 15_000
const VOICE_PREPARE_TIMEOUT_MS = 120_000
const VOICE_DECODE_TIMEOUT_MS = 8000

export interface VoiceSessionOptions {
  /** Whether listening is allowed right now. */
  canListen: () => boolean
  /** The wake phrase was heard. */
  onWake: () => void
  /** A command, or in literal dictation each text. */
  onCommand: (text: string) => void
  /** Dictated texts come as they were recognised. */
  transcript?: 'literal'
  /** Literal dictation goes on after each phrase. */
  continuous?: boolean
  /** Asked with each command; the answer takes every further text, literally. */
  continueWithDictation?: (command: string) => ((text: string) => void) | null
}

export const canUseVoice = (): boolean =>
  isModelPinned() && typeof Worker === 'function' && typeof WebAssembly === 'object' && canCaptureVoice()

/** Why `canUseVoice` says no. */
export const voiceMissingText = (): string =>
  isModelPinned()
    ? 'На этом устройстве голосовой режим недоступен.'
    : 'В этой версии программы нет распознавания речи. Напишите команду текстом.'

type Frame = Float32Array<ArrayBuffer>

/** Listens until it is stopped, fails, or heard what it waited for. One session runs at a time. */
export function startVoiceSession(mode: VoiceMode, options: VoiceSessionOptions): void {
  if (runningVoice() || !options.canListen()) return
  const refuse = (note: string) => voiceStateStore.setState({ phase: 'error', note }, true)
  if (!canUseVoice()) refuse(voiceMissingText())
  else if (mode === 'dictation' && isRecording()) refuse('Сначала закончите запись сообщения.')
  else new VoiceSession(mode, options).start()
}

class VoiceSession {
  private readonly ending = new AbortController()
  private readonly meter = new UtteranceMeter()
  private worker: Worker | undefined
  private stopCapture: (() => void) | undefined
  private engineReady = false
  private microphoneReady = false
  /** A command or a dictated phrase is awaited, not the wake phrase. */
  private commanding: boolean
  private literal: boolean
  private continuous: boolean
  private decoding = false
  private finishing = false
  private dictated = false
  private inFlight = 0
  /** The last quiet frame: a word may have begun in it. */
  private preRoll: Frame | undefined
  /** What was said while the phrase before was being decoded. */
  private held: Frame[] = []
  /** Of the preparation, then of each decoding. */
  private timer: ReturnType<typeof setTimeout> | undefined
  /** Until somebody begins to speak. */
  private window: ReturnType<typeof setTimeout> | undefined
  private onText: (text: string) => void
  private mode: VoiceMode
  private readonly options: VoiceSessionOptions

  constructor(mode: VoiceMode, options: VoiceSessionOptions) {
    this.mode = mode
    this.options = options
    this.onText = options.onCommand
    this.commanding = mode === 'dictation'
    this.literal = this.commanding && options.transcript === 'literal'
    this.continuous = this.literal && options.continuous === true
  }

  private get ended(): boolean {
    return this.ending.signal.aborted
  }

  start(): void {
    this.register()
    this.show('loading', 'Готовим локальное распознавание…')
    this.waitForPreparation()
    try {
      this.worker = new Worker(new URL('./speechWorker.ts', import.meta.url), { type: 'module' })
      this.worker.onmessage = ({ data }: MessageEvent<FromSpeechWorker>) => this.takeAnswer(data)
      this.worker.onerror = (event) => {
        event.preventDefault()
        this.fail('Голосовой модуль не запустился. Введите команду текстом.')
      }
      this.tell({ type: 'start' })
    } catch {
      this.fail('Здесь не удалось запустить голосовой модуль.')
      return
    }
    void this.openMicrophone()
  }

  /** Only a dictation can be told to finish. */
  private register(): void {
    const finish = this.mode === 'dictation' ? () => this.finishDictation() : undefined
    setRunningVoice({ end: () => this.end(), finish })
  }

  private show(phase: VoiceState['phase'], note = ''): void {
    const now = voiceStateStore.getState()
    if (now.phase === phase && now.note === note && now.mode === this.mode) return
    voiceStateStore.setState({ phase, mode: this.mode, note }, true)
  }

  private tell(message: ToSpeechWorker, transfer: Transferable[] = []): void {
    this.worker?.postMessage(message, transfer)
  }

  private end(): void {
    this.ending.abort()
    this.stopCapture?.()
    if (this.worker) {
      this.worker.onmessage = this.worker.onerror = null
      this.worker.terminate()
    }
    clearTimeout(this.timer)
    clearTimeout(this.window)
    this.preRoll = undefined
    this.held = []
  }

  private fail(note: string): void {
    if (this.ended) return
    reportLocalError('tre', 'voice')
    stopVoice()
    voiceStateStore.setState({ phase: 'error', note }, true)
  }

  /** Asked before anything that was heard counts. */
  private mayListen(): boolean {
    if (this.ended) return false
    if (this.options.canListen()) return true
    stopVoice()
    return false
  }

  /** A slow connection may take its time, as long as something comes. */
  private waitForPreparation(): void {
    clearTimeout(this.timer)
    const giveUp = () => this.fail('Не удалось подготовить голосовой режим вовремя.')
    this.timer = setTimeout(giveUp, VOICE_PREPARE_TIMEOUT_MS)
  }

  private async openMicrophone(): Promise<void> {
    try {
      const stop = await startVoiceCapture(
        this.ending.signal,
        (samples) => {
          if (!this.finishing) this.hear(samples)
        },
        () => this.fail('Микрофон ТРЕ отключился.'),
      )
      this.stopCapture = stop
      if (this.ended || !this.mayListen()) return stop()
      this.microphoneReady = true
      this.listenWhenReady()
    } catch (error) {
      const refused = error instanceof Error && error.name === 'NotAllowedError'
      this.fail(
        refused
          ? 'Разрешите доступ к микрофону для голосовых команд.'
          : 'Микрофон недоступен. Можно ввести команду текстом.',
      )
    }
  }

  private takeAnswer(answer: FromSpeechWorker): void {
    if (!this.mayListen()) return
    switch (answer.type) {
      case 'progress':
        this.waitForPreparation()
        return this.show('loading', progressText(answer.loaded, answer.total))
      case 'ready':
        this.engineReady = true
        if (!this.microphoneReady) this.show('microphone')
        return this.listenWhenReady()
      case 'accepted':
        this.inFlight = Math.max(0, this.inFlight - 1)
        return undefined
      case 'result':
        return this.decoding ? this.takeText(answer.text) : undefined
      case 'error':
        return this.fail(voiceErrorTexts[answer.stage])
    }
  }

  private listenWhenReady(): void {
    if (!this.engineReady || !this.microphoneReady) return
    clearTimeout(this.timer)
    if (this.commanding) this.awaitCommand()
    else this.show('waiting')
  }

  private awaitCommand(): void {
    this.show('command')
    clearTimeout(this.window)
    this.window = setTimeout(() => this.hearNobody(), this.continuous ? DICTATION_WINDOW_MS : COMMAND_WINDOW_MS)
  }

  private hearNobody(): void {
    if (this.mode === 'dictation')
      return stopVoice(this.dictated ? 'Диктовка завершена.' : 'Не услышал фразу. Попробуйте ещё раз.')
    if (this.decoding || this.meter.speaking) return undefined
    this.commanding = false
    return this.show('waiting')
  }

  private hear(samples: Frame): void {
    if (!this.mayListen() || !this.engineReady || !this.microphoneReady) return
    if (isRecording()) return // it is said to somebody else
    if (this.decoding) {
      if (!this.continuous) return
      if (this.held.length >= VOICE_MAX_IN_FLIGHT)
        return this.fail('Распознавание не успевает. Сделайте короткую паузу.')
      this.held.push(samples)
      return
    }
    const kind = this.meter.hear(levelOf(samples)) // before it goes: a posted frame is empty
    if (kind === 'quiet') {
      this.preRoll = samples
      return
    }
    if (kind === 'first') {
      clearTimeout(this.window)
      if (this.preRoll) this.send(this.preRoll)
      this.preRoll = undefined
    }
    this.send(samples)
    if (kind === 'last' && !this.ended) this.decode()
  }

  private send(samples: Frame): void {
    if (this.ended) return
    if (this.inFlight >= VOICE_MAX_IN_FLIGHT)
      return this.fail('Распознавание не успевает. Попробуйте продиктовать короткую команду.')
    this.inFlight++
    this.tell({ type: 'audio', samples }, [samples.buffer])
  }

  private decode(): void {
    this.decoding = true
    clearTimeout(this.window)
    this.show('decoding')
    this.tell({ type: 'flush' })
    const giveUp = () => this.fail('Распознавание заняло слишком много времени.')
    this.timer = setTimeout(giveUp, VOICE_DECODE_TIMEOUT_MS)
  }

  private takeText(text: string): void {
    clearTimeout(this.timer)
    this.decoding = false
    this.preRoll = undefined
    this.meter.finish(text.trim() !== '')
    if (this.literal) this.takeDictation(dictatedText(text))
    else this.takeCommand(text)
  }

  private takeDictation(text: string): void {
    if (!this.continuous) {
      stopVoice(text ? 'Речь распознана.' : 'Слова не распознаны. Попробуйте ещё раз.')
      if (text) this.onText(text)
      return
    }
    if (text) {
      this.dictated = true
      this.onText(text)
    }
    if (this.ended) return
    if (!this.finishing) this.awaitCommand()
    const { held } = this
    this.held = [] // some may have to wait once more
    for (const samples of held) this.hear(samples)
    if (this.finishing) this.finishUtterance()
  }

  private takeCommand(text: string): void {
    const wake = matchWakePhrase(text)
    const command = this.commanding ? commandText(text) : wake?.command
    if (command) {
      const dictation = this.finishing ? null : this.options.continueWithDictation?.(command)
      if (dictation) return this.switchToDictation(dictation)
      stopVoice('Команда распознана. Проверьте текст.')
      if (wake && this.mode === 'wake') this.options.onWake()
      return this.onText(command)
    }
    if (this.mode === 'dictation') return stopVoice('Не удалось распознать команду. Попробуйте ещё раз.')
    if (!wake && !this.commanding) return this.show('waiting')
    this.commanding = true
    if (wake) this.options.onWake()
    return this.ended ? undefined : this.awaitCommand()
  }

  private switchToDictation(takeText: (text: string) => void): void {
    if (this.ended) return
    this.onText = takeText
    this.literal = this.continuous = this.commanding = true
    this.mode = 'dictation'
    this.register()
    this.awaitCommand()
  }

  private finishDictation(): void {
    if (this.finishing || !this.mayListen()) return
    this.finishing = true
    this.stopCapture?.()
    clearTimeout(this.window)
    this.finishUtterance()
  }

  private finishUtterance(): void {
    if (this.ended || this.decoding) return
    if (this.meter.speaking) this.decode()
    else stopVoice(this.dictated ? 'Диктовка завершена.' : 'Слова не распознаны.')
  }
}
