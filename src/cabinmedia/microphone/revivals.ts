const WINDOW_MS = 15_000
const MAX_REVIVALS = 3

/** How often a lost microphone was opened again, and since when that is counted. */
export interface Revivals {
  since: number
  count: number
}

export const nextRevival = ({ since, count }: Revivals, now: number): Revivals =>
  now - since > WINDOW_MS ? { since: now, count: 1 } : { since, count: count + 1 }

export const mayRevive = ({ count }: Revivals): boolean => count <= MAX_REVIVALS
