import { observableStore } from '@/core/observableStore'

export type VoiceMode = 'wake' | 'dictation'

export interface VoiceState {
  phase: 'off' | 'loading' | 'microphone' | 'waiting' | 'command' | 'decoding' | 'error'
  /** Only while a session runs. */
  mode?: VoiceMode
  /** For the user. */
  note: string
}

export const voiceStateStore = observableStore((): VoiceState => ({ phase: 'off', note: '' }))

export const isVoiceActive = ({ phase }: VoiceState): boolean => phase !== 'off' && phase !== 'error'

/** What the rest of the program does to the running session, whose engine it doesn't load. */
interface RunningVoice {
  /** Frees microphone and worker; sets no state. */
  end: () => void
  /** Ends after the utterance in progress. Only a dictation has it. */
  finish?: () => void
}

let running: RunningVoice | undefined

/** The session sets itself here while it runs, and nothing when it ended by itself. */
export const setRunningVoice = (voice: RunningVoice | undefined): void => void (running = voice)
export const runningVoice = (): RunningVoice | undefined => running

export function stopVoice(note = ''): void {
  const voice = running
  running = undefined
  voice?.end()
  voiceStateStore.setState({ phase: 'off', note }, true)
}

/** A session that waits for the wake phrase goes on. */
export function stopDictation(): void {
  if (voiceStateStore.getState().mode === 'dictation') stopVoice()
}

/** What became of an ended session was read, and says nothing about the next question. */
export function forgetVoiceOutcome(): void {
  const voice = voiceStateStore.getState()
  if (!isVoiceActive(voice) && voice.note) voiceStateStore.setState({ phase: 'off', note: '' }, true)
}

export const finishDictation = (): void => running?.finish?.()
