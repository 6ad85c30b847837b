import { type NamedTimer, timersStore } from '@/assistant/timers/namedTimers'
import { playTimerFinished, stopTimerSound } from '@/assistant/timers/timerSignal'
import { dueTitle } from '@/assistant/timers/timerTexts'
import { isWindowFocused, showDesktopNotification } from '@/xmpp/notify/desktopNotification'
import { isScreenShown } from '@/xmpp/ports'

/** Whoever is in the next room may miss it the first time. It rings for a minute. */
const RING_EVERY_MS = 6000
const RINGS = 10

const isDue = (id: string) => timersStore.getState().timers.some((timer) => timer.id === id && timer.kind === 'due')

/** The notice in the window tells only whoever looks at it. */
async function tellOutside({ id, name }: NamedTimer): Promise<void> {
  if (await isWindowFocused()) return
  const title = dueTitle(isScreenShown() ? '' : name)
  const close = await showDesktopNotification({ title, body: 'Таймер ТРЕ', tag: `timer-${id}` })
  if (!close) return
  const closeOnceHeard = () => {
    if (isDue(id)) return
    stop()
    close()
  }
  const stop = timersStore.subscribe(closeOnceHeard)
  closeOnceHeard()
}

/**
 * Rings until the user says that he has heard of all these timers, but not into a call more than once. The answer ends
 * it.
 */
export function ringDue(due: readonly NamedTimer[], isBusy: () => boolean): () => void {
  let left = RINGS - 1
  playTimerFinished()
  for (const timer of due) void tellOutside(timer)
  const timer = setInterval(() => {
    if (left-- <= 0 || !due.some(({ id }) => isDue(id))) clearInterval(timer)
    else if (!isBusy()) playTimerFinished()
  }, RING_EVERY_MS)
  return () => {
    clearInterval(timer)
    stopTimerSound()
  }
}
