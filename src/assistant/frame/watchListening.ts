import { assistantListenBlock } from '@/assistant/listenBlock'
import { canAssistantListen, onVoiceBusyChange } from '@/assistant/voice/listening'
import { isVoiceActive, stopDictation, stopVoice, voiceStateStore } from '@/assistant/voice/voiceState'
import { onAppPause } from '@/core/platform/appResume'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { isRecording, onRecordingChange } from '@/core/recordings'

function stopListening(): void {
  if (isVoiceActive(voiceStateStore.getState())) stopVoice()
}

function check(): void {
  if (!canAssistantListen()) stopListening()
}

/** Closes the microphone as soon as it may not be open any more. The answer ends the watch, and the listening. */
export function watchListening(): () => void {
  const undo = [
    onVoiceBusyChange(check),
    assistantListenBlock.subscribe(check),
    onRecordingChange(() => isRecording() && stopDictation()), // the wake phrase only waits
    platformBridge()?.onTreVoicePause?.(stopListening),
    onAppPause(stopListening),
  ]
  window.addEventListener('pagehide', stopListening)
  document.addEventListener('visibilitychange', check)
  return () => {
    for (const stop of undo) stop?.()
    window.removeEventListener('pagehide', stopListening)
    document.removeEventListener('visibilitychange', check)
    stopListening()
  }
}
