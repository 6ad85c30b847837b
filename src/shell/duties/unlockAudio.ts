import { unlockAudio } from '@/core/notify/soundContext'

/** Sound may only start after a gesture, and the system may take that right back at any time. */
export function unlockAudioOnGestures(): () => void {
  const unlock = () => void unlockAudio()
  unlock()
  window.addEventListener('pointerdown', unlock)
  window.addEventListener('keydown', unlock)
  return () => {
    window.removeEventListener('pointerdown', unlock)
    window.removeEventListener('keydown', unlock)
  }
}
