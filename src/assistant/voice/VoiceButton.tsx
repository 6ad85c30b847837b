import type { VoiceMode } from '@/assistant/voice/voiceState'

export function VoiceButton(_props: { mode: VoiceMode }) {
  return null
}
