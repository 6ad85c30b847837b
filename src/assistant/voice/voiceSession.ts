import type { VoiceMode } from '@/assistant/voice/voiceState'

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

export const canUseVoice = (): boolean => false

export function startVoiceSession(_mode: VoiceMode, _options: VoiceSessionOptions): void {}
