import { log } from '@/core/log/logger'

/** Why the user is out of a cabin's voice without having left it. */
export const VOICE_EXIT_CODES = [
  'VOICE_OWNERSHIP_REPLACED',
  'VOICE_OWNERSHIP_LOST',
  'VOICE_RECONNECT_TIMEOUT',
  'VOICE_REJOIN_FAILED',
  'VOICE_CABIN_DEPARTED',
  'VOICE_CABIN_ACCESS_REMOVED',
  'VOICE_CABIN_DESTROYED',
] as const
export type VoiceExitCode = (typeof VOICE_EXIT_CODES)[number]

type Listener = (room: string, code: VoiceExitCode) => void
const listeners: Listener[] = []

/** For the whole run. */
export const onVoiceNotice = (listener: Listener): void => void listeners.push(listener)

export function emitVoiceNotice(room: string, code: VoiceExitCode): void {
  for (const listener of listeners)
    try {
      listener(room, code)
    } catch (error) {
      log.warn('call', 'voice notice failed', error)
    }
}
