import { applyCallOutput, registerCallSink } from '@/calls/sound/callRoute'
import { useSettings } from '@/core/settings/settingsStore'

const volume = () => useSettings.getState().callVolume / 100

/** Plays somebody's voice. It belongs to no screen, so it goes on whatever is drawn. */
export class VoicePlayer {
  readonly element = document.createElement('audio')
  private leave: (() => void) | undefined

  constructor() {
    this.element.autoplay = true
    this.element.hidden = true
  }

  /** Also starts again what the browser held back until a press. */
  async play(stream: MediaStream): Promise<void> {
    const { element } = this
    // Beside the body: its listeners would be told four times a second how far the sound is.
    if (!element.isConnected) document.documentElement.append(element)
    if (element.srcObject !== stream) element.srcObject = stream
    element.muted = false
    element.volume = volume()
    this.leave ??= this.follow()
    await applyCallOutput()
    if (element.srcObject === stream) await element.play().catch(() => {})
  }

  stop(): void {
    this.element.srcObject = null
    this.element.remove()
    this.leave?.()
    this.leave = undefined
  }

  /** The chosen output, and how loud calls are. */
  private follow(): () => void {
    const leaveOutput = registerCallSink(this.element)
    const leaveVolume = useSettings.subscribe(() => (this.element.volume = volume()))
    return () => {
      leaveOutput()
      leaveVolume()
    }
  }
}
