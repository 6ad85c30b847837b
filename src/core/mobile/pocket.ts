import { holdScreenOn } from '@/core/mobile/screenOn'
import { showToast } from '@/core/notify/toast'
import { typesOnScreen } from '@/core/platform/detect'

/**
 * A phone in a pocket would record the room: what records rests until it is on the screen again. At a computer another
 * tab is no pocket. `rest` answers whether it did so; the answer ends the watch.
 *
 * One whose screen goes dark by itself mustn't cut off whoever speaks on. Whoever films sees that it went dark.
 */
export function restInPocket(rest: (rests: boolean) => boolean, { films = false } = {}): () => void {
  if (!typesOnScreen()) return () => {}
  const life = new AbortController()
  const { signal } = life
  const staysOn = holdScreenOn(signal)
  let rests = false
  const look = () => {
    if (document.hidden) rests ||= (films || staysOn()) && rest(true)
    else if (rests) {
      rests = false
      if (rest(false)) showToast('Пока программа была не на экране, запись стояла.')
    }
  }
  document.addEventListener('visibilitychange', look, { signal })
  return () => life.abort()
}
