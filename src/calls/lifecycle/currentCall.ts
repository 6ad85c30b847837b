import { closeAutoAccept } from '@/calls/lifecycle/answeredAhead'
import type { Call } from '@/calls/lifecycle/call'
import {
  type CallEvent,
  type CallListener,
  type CallSession,
  type CallState,
  isLiveCall,
} from '@/calls/lifecycle/callSession'
import { stopCallAudio } from '@/calls/sound/callRoute'
import { CallStateTones } from '@/calls/sound/callStateTones'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { signal } from '@/core/signal'

let current: Call | null = null
let minimized = false
const listeners = signal<Parameters<CallListener>>()
const tones = new CallStateTones()

/**
 * Calls that are over, by id: what was on its way mustn't make them ring again. With the peer, where no other device of
 * the user could have gone on with the call.
 */
const over = new Map<string, string | undefined>()
const KEPT_IDS = 32

export const isOver = (id: string): boolean => over.has(id)

/**
 * Whether that device may still be in a call that has ended here: the goodbye could have met a broken server
 * connection.
 */
export const mayHoldOn = (id: string, device: string): boolean => over.get(id) === bareJid(device)

export const currentCall = (): Call | null => current
export const liveCall = (): Call | null => (isLiveCall(current?.session) ? current : null)
export const isMinimized = (): boolean => minimized

/** Whether work begun for the call still matters. Ask after every wait. */
export const isGoing = (call: Call): boolean => call === current && !call.ending && isLiveCall(call.session)

export const onCallEvent = listeners.subscribe

export function emit(event: CallEvent): void {
  listeners.tell(event)
}

export const toast = (message: string): void => emit({ type: 'toast', message })

/** Tells everybody how the call stands, also when only its media changed. */
export function tellState(call: Call): void {
  if (call !== current) return
  const session = { ...call.session }
  tones.update(session, call.media?.pc.connectionState === 'connected')
  emit({ type: 'state', session })
}

/** The call plays no closing tone. */
export const silenceTones = (): void => tones.silence()
export const resetTones = (): void => tones.reset()

/** Takes the place of a call that is over. */
export function setCurrentCall(call: Call): void {
  current = call
  minimized = false // the one before may have failed in its bar
  tellState(call)
}

export function setMinimized(next: boolean): void {
  minimized = next
  emit({ type: 'ui', minimized })
  if (current) tellState(current)
}

/** A failed call stays until it is hung up, so that people can read why; its microphone is closed at once. */
export function setState(call: Call, patch: Partial<CallSession>): void {
  if (call !== current) return
  call.session = { ...call.session, ...patch }
  if (patch.state === 'failed') releaseCall(call)
  tellState(call)
}

function releaseCall(call: Call): void {
  const { id, peerJid } = call.session
  over.set(id, call.everConnected || call.role === 'initiator' ? peerJid : undefined)
  if (over.size > KEPT_IDS) over.delete(over.keys().next().value!)
  for (const undo of call.cleanUps) undo()
  call.cleanUps.clear()
  call.parkedInitiate = undefined
  call.voice?.release()
  call.voice = undefined
  const hadMedia = call.media !== undefined
  call.media?.close()
  call.media = undefined
  if (hadMedia) void stopCallAudio('call').catch((error: unknown) => log.warn('call', 'call audio stays on', error))
}

/** Ends the call here; the peer isn't told. Listeners see the last state once, and no call is there any more. */
export function endLocally(call: Call, state: CallState & ('ended' | 'failed'), error?: string): void {
  if (call !== current) return
  setState(call, { state, error, note: undefined })
  releaseCall(call)
  if (call !== current) return // a listener began the next one
  closeAutoAccept()
  minimized = false
  current = null
}
