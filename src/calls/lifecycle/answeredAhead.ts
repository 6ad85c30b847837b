/* What the user has answered on the phone's own screen, before the program knew of the call. */

const KEPT_MS = 40_000

interface AnsweredCall {
  id: string
  peer: string
  until: number
}

let accepted: AnsweredCall | null = null
let declined: AnsweredCall | null = null

const answered = (id: string, peer: string): AnsweredCall => ({ id, peer, until: Date.now() + KEPT_MS })

const isThat = (call: AnsweredCall | null, id: string, peer: string): boolean =>
  call !== null && call.id === id && call.peer === peer && Date.now() < call.until

export function openAutoAccept(id: string, peer: string): void {
  accepted = answered(id, peer)
}

export function closeAutoAccept(): void {
  accepted = null
}

/** True once for the call that was accepted. */
export function takeAutoAccept(id: string, peer: string): boolean {
  const fits = isThat(accepted, id, peer)
  if (fits) accepted = null
  return fits
}

export function declineAhead(id: string, peer: string): void {
  declined = answered(id, peer)
}

/** Each time: its caller invites every device that comes online. */
export const isDeclinedAhead = (id: string, peer: string): boolean => isThat(declined, id, peer)
