import { setTimeout as pause } from 'node:timers/promises'

type Condition = () => boolean | Promise<boolean>

/** Answers whether it came true in time. */
export async function cameTrue(holds: Condition, patienceMs: number): Promise<boolean> {
  for (const end = Date.now() + patienceMs; !(await holds()); await pause(50)) if (Date.now() > end) return false
  return true
}

/** For what has to happen, or the run means nothing. */
export async function until(description: string, holds: Condition): Promise<void> {
  if (!(await cameTrue(holds, 180_000))) throw new Error(`It never happened that ${description}`)
}

/** Runs each piece of work when those before it have ended. */
export function oneAtATime(): <T>(work: () => Promise<T>) => Promise<T> {
  let busy: Promise<unknown> = Promise.resolve()
  return (work) => {
    const done = busy.then(work)
    busy = done.catch(() => {})
    return done
  }
}
