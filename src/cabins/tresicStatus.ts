import { signal } from '@/core/signal'

/** The name under which the sound of a member's computer plays among the voices. No nick begins like this. */
export const TRESIC_SINK_NICK = '\0tremzor:tresic-audio'

/** The sound of computers, as this device sends and hears it. */
interface TresicStatus {
  sending: boolean
  hearing: boolean
  /** What it hears isn't silent at the moment. */
  speaking: boolean
}

const QUIET: TresicStatus = { sending: false, hearing: false, speaking: false }
let status = QUIET
const listeners = signal()

export const tresicStatus = (): TresicStatus => status

/** The answer unsubscribes. */
export const onTresicStatus = listeners.subscribe

function replaceStatus(next: TresicStatus): void {
  status = next
  listeners.tell()
}

/** `force`: the listeners hear of it also when nothing changed, since the stream itself is another one. */
export function setTresicStatus(change: Partial<TresicStatus>, force = false): void {
  const next = { ...status, ...change }
  const { sending, hearing, speaking } = status
  if (force || next.sending !== sending || next.hearing !== hearing || next.speaking !== speaking) replaceStatus(next)
}

export function resetTresicStatus(): void {
  if (status !== QUIET) replaceStatus(QUIET)
}
