import { isInCall, onCallChange } from '@/calls/engineDoor'
import { onAnnounced } from '@/core/appBus'
import { log } from '@/core/log/logger'
import { onAppResume } from '@/core/platform/appResume'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { useLockScreen } from '@/core/window/lockScreen'

/** A call that doesn't arrive by then has ended before the program was there. */
const LONGEST_WAIT_MS = 25_000

const phone = () => import('@/settings/android/keepAlive')

/** A call may open the app over the lock screen; without one it goes back behind it. */
export function followLockScreen(): void {
  if (!isNativeAndroid()) return
  let timer: ReturnType<typeof setTimeout> | undefined
  const quietly = (work: () => Promise<void>) => () =>
    void work().catch((error: unknown) => log.warn('call', 'the lock screen is unknown', error))

  const leave = quietly(async () => {
    if (isInCall()) return
    const { isOverLockscreen, exitLockscreen } = await phone()
    const isOver = await isOverLockscreen() // he may have unlocked the phone meanwhile
    if (isInCall()) return
    if (isOver) await exitLockscreen()
    useLockScreen.setState(false, true)
  })
  const look = quietly(async () => {
    const isOver = await (await phone()).isOverLockscreen()
    useLockScreen.setState(isOver, true)
    clearTimeout(timer)
    if (isOver) timer = setTimeout(leave, LONGEST_WAIT_MS)
  })
  const lookWhenSeen = () => document.visibilityState === 'visible' && look()
  onAnnounced('tremzor-call-intent', look)
  document.addEventListener('visibilitychange', lookWhenSeen)
  window.addEventListener('focus', look) // unlocking alone needn't hide the page
  onAppResume(look)
  onCallChange(leave)
  look()
}
