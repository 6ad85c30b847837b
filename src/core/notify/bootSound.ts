import { log } from '@/core/log/logger'
import { BOOT_SOUND_FILE } from '@/core/notify/soundTables'
import { useSettings } from '@/core/settings/settingsStore'

const GESTURES = ['pointerdown', 'keydown', 'touchstart'] as const

let bootSoundPlayed = false
let bootSoundDeferred = false
let greeting: HTMLAudioElement | undefined
let stopWaiting = (): void => {}

function playBootFile(): void {
  try {
    greeting = new Audio(BOOT_SOUND_FILE)
    greeting.play().catch((error: unknown) => {
      if (error instanceof DOMException && error.name === 'NotAllowedError') deferBootSound()
      else log.warn('ui', 'стартовый звук не сыграл', error)
    })
  } catch (error) {
    log.warn('ui', 'стартовый звук не создался', error)
  }
}

/** Browsers play nothing before the user touched the page. */
function deferBootSound(): void {
  if (bootSoundDeferred) return
  bootSoundDeferred = true
  log.info('ui', 'стартовый звук отложен до первого касания')
  const first = () => {
    stopWaiting()
    playBootFile()
  }
  stopWaiting = () => {
    for (const gesture of GESTURES) window.removeEventListener(gesture, first)
  }
  for (const gesture of GESTURES) window.addEventListener(gesture, first)
}

/** A talk begins: the first press may answer a call, whose first words count more. */
export function endGreeting(): void {
  stopWaiting()
  greeting?.pause()
}

/** Greets once per page, where the settings want it. */
export function playBootSound({ force = false } = {}): void {
  if (!force && (bootSoundPlayed || !useSettings.getState().soundOnStart)) return
  bootSoundPlayed = true
  playBootFile()
}
