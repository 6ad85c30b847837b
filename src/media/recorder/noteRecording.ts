import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { restInPocket } from '@/core/mobile/pocket'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { holdPage } from '@/core/pageHolds'
import { isOverheard, noteRecording, overheardText, tellOfOthers } from '@/core/recordings'
import { pickVideoRecorderMime, RECORDING_BROKE } from '@/media/recorder/recorderFormats'

export const VIDEO_NOTE_MAX_SECONDS = 60
const VIDEO_NOTE_VIDEO_BITRATE = 2_500_000
/** From each key picture a player can go on after a jump. A wish that only some browsers know, and the types don't. */
const WISHES = { videoKeyFrameIntervalDuration: 1000 }

interface NoteRecordingState {
  /** "ending": the recorder hands over what it has. */
  phase: 'idle' | 'running' | 'paused' | 'ending'
  seconds: number
  error?: string
}

interface Running {
  recorder: MediaRecorder
  slices: Blob[]
  type: string
  onRecorded: (note: Blob) => void
  /** The user wants it sent; without that an ended recording goes nowhere. */
  handOver: boolean
}

function createRecorder(stream: MediaStream, mimeType: string): MediaRecorder {
  const type = mimeType ? { mimeType } : undefined
  try {
    return new MediaRecorder(stream, { ...type, ...WISHES, videoBitsPerSecond: VIDEO_NOTE_VIDEO_BITRATE })
  } catch {
    return new MediaRecorder(stream, type)
  }
}

/** Records one note at a time. */
export function createNoteRecording() {
  const store = observableStore<NoteRecordingState>(() => ({ phase: 'idle', seconds: 0 }))
  const { getState: now, setState: set } = store
  let running: Running | undefined
  let timer: ReturnType<typeof setInterval> | undefined
  let leave: (() => void) | undefined
  let letPageGo: (() => void) | undefined
  let leavePocket: (() => void) | undefined

  function rest(): void {
    clearInterval(timer)
    leave?.()
    leave = undefined
  }

  function count(): void {
    rest()
    leave = noteRecording(togglePause)
    timer = setInterval(() => {
      const seconds = now().seconds + 1
      set({ seconds })
      if (seconds < VIDEO_NOTE_MAX_SECONDS) return
      if (!document.hidden) return stopAndSendNote()
      rest()
      running?.recorder.stop() // nothing leaves unseen: it waits for «Отправить»
    }, 1000)
  }

  function interrupted(): void {
    rest()
    set({ error: RECORDING_BROKE })
  }

  /** It is handed over, or nobody wants it. */
  function forget(): void {
    running = undefined
    letPageGo?.()
    leavePocket?.()
  }

  function deliver({ recorder, slices, type, onRecorded }: Running): void {
    forget()
    set({ phase: 'idle' })
    onRecorded(new Blob(slices, { type: (recorder.mimeType || type).split(';', 1)[0] || 'video/webm' }))
  }

  /** What is said for one person would be said to others, too. */
  function mustWait(stream: MediaStream): boolean {
    if (stream.getAudioTracks().length === 0) return false
    if (isOverheard()) showToast(overheardText())
    else tellOfOthers()
    return isOverheard()
  }

  function startNoteRecording(stream: MediaStream, onRecorded: (note: Blob) => void): void {
    discard()
    if (mustWait(stream)) return
    const { mime: type } = pickVideoRecorderMime()
    try {
      const recorder = createRecorder(stream, type)
      const mine: Running = { recorder, slices: [], type, onRecorded, handOver: false }
      recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && mine.slices.push(data))
      recorder.addEventListener('error', (event) => {
        if (running !== mine) return
        log.warn('media', 'poop recorder error', event)
        interrupted()
      })
      recorder.addEventListener('stop', () => {
        if (running !== mine) return
        if (mine.handOver) deliver(mine)
        else interrupted() // all its tracks ended
      })
      recorder.start() // in one piece: of a file that is cut, Firefox finds only the first key picture
      running = mine
      letPageGo = holdPage()
      leavePocket = restInPocket(restUnseen, { films: true })
      set({ phase: 'running', seconds: 0, error: undefined })
      count()
    } catch (error) {
      set({ error: userErrorText(error, 'Запись оборвалась. Попробуйте ещё раз.') })
    }
  }

  function togglePause(): void {
    if (!running) return
    try {
      if (now().phase === 'paused') {
        if (mustWait(running.recorder.stream)) return
        running.recorder.resume()
        count()
        set({ phase: 'running' })
      } else {
        running.recorder.pause()
        rest()
        set({ phase: 'paused' })
      }
    } catch (error) {
      log.warn('media', 'poop note pause failed', error)
    }
  }

  function restUnseen(rests: boolean): boolean {
    const { phase } = now()
    if (phase === (rests ? 'running' : 'paused')) togglePause()
    return now().phase !== phase
  }

  /** Ends the recording and hands it over. */
  function stopAndSendNote(): void {
    if (!running || running.handOver) return
    rest()
    const ending = running
    if (ending.recorder.state !== 'inactive') {
      ending.handOver = true
      set({ phase: 'ending' })
      try {
        ending.recorder.stop()
        return
      } catch (error) {
        log.warn('media', 'poop stop failed', error)
      }
    }
    const size = ending.slices.reduce((sum, slice) => sum + slice.size, 0)
    if (size > 0) {
      log.info('media', 'poop: рекордер мёртв, шлём собранное', { size })
      deliver(ending)
    } else {
      forget()
      set({ phase: 'idle', error: 'Записать не удалось – попробуйте ещё раз.' })
    }
  }

  /** Nobody gets what was recorded. */
  function discard(): void {
    rest()
    const { recorder } = running ?? {}
    forget()
    if (recorder && recorder.state !== 'inactive') recorder.stop()
  }

  return { store, startNoteRecording, togglePause, stopAndSendNote, discard }
}
