import { assistantPanelStore } from '@/assistant/panel/panelStore'
import type { ChirpPlayer } from '@/assistant/robot/chirpPlayer'
import type { ChirpMode } from '@/assistant/robot/synthesizeChirp'
import { isVoiceBusy } from '@/assistant/voice/listening'
import type { AssistantSettings } from '@/core/settings/assistantSettings'

const SPEAKING_MS = 1500

let player: ChirpPlayer | undefined
let clearing: ReturnType<typeof setTimeout> | undefined
/** Raised by each chirp and stop: a player that comes late finds out that nobody waits. */
let asked = 0

/** Whether a chirp started. Silent while others hear the user. */
export async function playAssistantChirp(
  { enabled, volume, voice }: AssistantSettings,
  mode: ChirpMode,
): Promise<boolean> {
  if (!enabled || volume <= 0 || isVoiceBusy()) return false
  const mine = ++asked
  const { setSpeaking } = assistantPanelStore.getState()
  setSpeaking(true)
  clearTimeout(clearing)
  clearing = setTimeout(() => setSpeaking(false), SPEAKING_MS)
  try {
    player ??= new (await import('@/assistant/robot/chirpPlayer')).ChirpPlayer()
  } catch {
    return false // the connection is gone: he says nothing
  }
  return mine === asked && player.play(voice, volume / 100, mode)
}

export function stopAssistantChirp(): void {
  asked++
  player?.stop()
  clearTimeout(clearing)
  assistantPanelStore.getState().setSpeaking(false)
}
