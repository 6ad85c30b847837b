import { perAccount } from '@/core/account/perAccount'

const MAX_REQUESTS = 3
const WINDOW_MS = 60_000

const times = perAccount((): number[] => [])

/** Whether one more request may go out now; it then counts. */
export function takeHelloSlot(): boolean {
  const now = Date.now()
  const recent = times().filter((at) => now - at < WINDOW_MS)
  const free = recent.length < MAX_REQUESTS
  times().splice(0, Infinity, ...recent, ...(free ? [now] : []))
  return free
}

export const forgetRequestTimes = (): void => void times().splice(0)
