import { applyCallOutput, registerCallSink } from '@/calls/sound/callRoute'
import { useSettings } from '@/core/settings/settingsStore'

/* The peer's sound. It belongs to no screen, so it goes on whatever is drawn. */

let player: HTMLAudioElement | undefined
let leaveOutput: (() => void) | undefined

/** The element that plays the peer's sound. */
export function voicePlayer(): HTMLAudioElement {
  if (!player) {
    player = document.createElement('audio')
    player.autoplay = true
    player.hidden = true
  }
  if (!player.isConnected) document.body.append(player)
  return player
}

const volume = () => useSettings.getState().callVolume / 100

useSettings.subscribe((now, before) => {
  if (player && now.callVolume !== before.callVolume) player.volume = volume()
})

/** Also starts again what the browser held back until a press. */
export async function playVoice(stream: MediaStream): Promise<void> {
  const element = voicePlayer()
  if (element.srcObject !== stream) element.srcObject = stream
  element.muted = false
  element.volume = volume()
  leaveOutput ??= registerCallSink(element)
  await applyCallOutput()
  if (element.srcObject === stream) await element.play().catch(() => {})
}

export function stopVoice(): void {
  if (player) player.srcObject = null
  leaveOutput?.()
  leaveOutput = undefined
}
