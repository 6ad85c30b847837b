import { log } from '@/core/log/logger'
import { CALL_SOUNDS, HANGUP_SOUND_FILE, MESSAGE_SOUNDS, type SoundFile } from '@/core/notify/soundTables'
import { synthCallTone, synthMessageChime, synthRadioBlip } from '@/core/notify/synthSounds'
import { systemSoundGain, useSettings } from '@/core/settings/settingsStore'

type SoundKind = 'msg' | 'call'

/** The sounds now playing. */
let messageSound: HTMLAudioElement | undefined
let callSound: HTMLAudioElement | undefined

/** New messages may sound. */
export const soundEnabled = (): boolean => useSettings.getState().soundOnMessage

const messageVolume = () => useSettings.getState().msgVolume / 100
const ringVolume = () => useSettings.getState().ringVolume / 100

const isPlaying = (sound?: HTMLAudioElement): sound is HTMLAudioElement =>
  sound !== undefined && !sound.paused && !sound.ended

function soundFileFor(kind: SoundKind, id: string): SoundFile {
  const table = kind === 'msg' ? MESSAGE_SOUNDS : CALL_SOUNDS
  return (table.find((sound) => sound.id === id) ?? table[0]).file
}

/** Starts a file; what the browser says about it later doesn't matter, since a missing file is a silence. */
function startPlayer(file: SoundFile, volume: number, loop = false): HTMLAudioElement {
  const player = new Audio(file)
  player.volume = volume
  player.loop = loop
  player.play().catch(() => {})
  return player
}

/** Plays the sound of that id, or a made-up one where the page can't play files. A call sound keeps playing. */
function playSound(kind: SoundKind, id: string, loop = false): void {
  const file = soundFileFor(kind, id)
  try {
    if (kind === 'msg') {
      messageSound?.pause()
      messageSound = startPlayer(file, messageVolume())
    } else if (!isPlaying(callSound)) {
      stopCallSound()
      callSound = startPlayer(file, ringVolume(), loop)
    }
  } catch {
    if (kind === 'msg') synthMessageChime(messageVolume())
    else synthCallTone(ringVolume())
  }
}

export function playMessageSound({ force = false } = {}): void {
  if (!force && !soundEnabled()) return log.debug('ui', 'message sound suppressed (settings off)')
  const id = useSettings.getState().messageSoundId
  playSound('msg', id)
  log.debug('ui', 'message sound played', { id })
}

/** Rings until `stopCallSound`, whatever the settings say of messages: somebody waits. */
export function playCallSound(): void {
  playSound('call', useSettings.getState().callSoundId, true)
}

/** Each press plays, also while an earlier one still sounds. What rings for a caller goes on. */
export function previewSound(id: string, kind: SoundKind): void {
  if (kind === 'call' && !callSound?.loop) stopCallSound()
  playSound(kind, id)
}

export const isCallSounding = (): boolean => isPlaying(callSound)

export function stopCallSound(): void {
  callSound?.pause()
  callSound = undefined
}

export function playHangupSound(): void {
  stopCallSound()
  if (systemSoundGain(useSettings.getState()) <= 0) return
  try {
    const player = new Audio(HANGUP_SOUND_FILE)
    player.volume = ringVolume()
    player.play().catch((error: unknown) => log.debug('ui', 'сигнал сброса не сыграл', error))
  } catch (error) {
    log.debug('ui', 'сигнал сброса не создался', error)
  }
}

/** Lets the sounds now playing follow the volume sliders. */
export function setRingVolumeLive(): void {
  if (isPlaying(callSound)) callSound.volume = ringVolume()
  if (isPlaying(messageSound)) messageSound.volume = messageVolume()
}

export function playRadioBlip(): void {
  const level = ringVolume() * systemSoundGain(useSettings.getState())
  if (level > 0) synthRadioBlip(level)
}
