import { VoicePlayer } from '@/callui/voicePlayer'

/** Of the peer. */
const voice = new VoicePlayer()

/** The element that plays the peer's sound. */
export const voicePlayer = (): HTMLAudioElement => voice.element

export const playVoice = (stream: MediaStream): Promise<void> => voice.play(stream)
export const stopVoice = (): void => voice.stop()
