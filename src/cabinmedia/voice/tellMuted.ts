import { showToast } from '@/core/notify/toast'

/** For whoever was silent in his last talk, and enters the next one so: nobody would hear him. */
export const tellMuted = (beHeard: () => void): void =>
  showToast('Вы вошли без микрофона.', { action: { label: 'Включить', onClick: beHeard } })
