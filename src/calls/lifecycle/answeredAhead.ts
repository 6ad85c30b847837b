/* A call that the user has taken on the phone's own screen, before the program knew of it. */

const KEPT_MS = 40_000

let accepted: { id: string; peer: string; until: number } | null = null

export function openAutoAccept(id: string, peer: string): void {
  accepted = { id, peer, until: Date.now() + KEPT_MS }
}

export function closeAutoAccept(): void {
  accepted = null
}

/** True once for the call that was accepted. */
export function takeAutoAccept(id: string, peer: string): boolean {
  const fits = accepted?.id === id && accepted.peer === peer && Date.now() < accepted.until
  if (fits) accepted = null
  return fits
}
