import { observableStore } from '@/core/observableStore'

/** How many dialogs lie over the page. What must stay within reach then moves above them. */
export const useOpenDialogs = observableStore(() => ({ count: 0 }))

/** The answer takes it off again. */
export function noteOpenDialog(): () => void {
  const add = (more: number) => useOpenDialogs.setState(({ count }) => ({ count: count + more }))
  add(1)
  return () => add(-1)
}
