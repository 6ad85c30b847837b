import { missedLineId, noteCallEvent } from '@/calls/lifecycle/callNotes'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { isDealtWith, settleCall } from '@/calls/lifecycle/dealtCalls'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { placeOfArrival } from '@/core/places/messagePlaces'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { noteMissed } from '@/xmpp/archive/missedTexts'
import { captureSession } from '@/xmpp/client/captureSession'
import { LONGEST_CALL_MS, type StoredCall } from '@/xmpp/ports'

const BODY = '📞 Вам звонили'
/** And a browser that nobody looks at may ring on for as long before it notes the call itself. */
const NOTED_WITHIN_MS = 150_000
/** Who calls again at once has called once. */
const SAME_CALL_MS = 60_000

interface Invitation {
  id: string
  peer: string
  ts: number
}

const waiting = perAccount((): { calls: Invitation[] } => ({ calls: [] }))

const isKnown = ({ peer, ts }: Invitation) =>
  messagesWith(peer).some(
    ({ callEvent, ts: noted }) => callEvent === 'missed' && noted > ts - SAME_CALL_MS && noted < ts + NOTED_WITHIN_MS,
  )

function noteCall(call: Invitation): void {
  const { peer, ts, id } = call
  // Settled in any case: before the archive is read again its line may be deleted, and what tells that it was taken lost.
  if (!settleCall(id) || isDealtWith(call, LONGEST_CALL_MS) || isKnown(call)) return
  const place = placeOfArrival(messagesWith(peer), ts)
  const line = missedLineId(id)
  if (noteCallEvent(peer, 'missed', { id: line, body: BODY, ts, place, fromArchive: true }))
    noteMissed(
      peer,
      messagesWith(peer).filter((message) => message.id === line),
    )
}

/**
 * Takes the archive's invitations that this device hasn't heard, oldest first. `readUpTo`: how far the archive is read;
 * none once it is read to its end.
 */
export function noteCallsWhileAway(stored: readonly StoredCall[], readUpTo?: number): void {
  const state = waiting()
  for (const { from, id, ts } of stored) if (mayCall(from)) state.calls.push({ id, peer: bareJid(from), ts })
  const isOver = ({ ts }: Invitation) => ts + LONGEST_CALL_MS < (readUpTo ?? serverNow())
  const over = state.calls.filter(isOver)
  state.calls = state.calls.filter((call) => !isOver(call))
  over.forEach(noteCall)
  if (readUpTo !== undefined || state.calls.length === 0) return
  lookLater() // it may be ringing at this moment, here too
}

function lookLater(): void {
  const { sameAccount } = captureSession()
  setTimeout(() => {
    if (!sameAccount()) return
    if (useSession.getState().conn === 'online') noteCallsWhileAway([])
    else lookLater() // another device's word is still to come
  }, LONGEST_CALL_MS)
}

/** The device slept while it rang. With the next connection the archive tells whether another one took the call. */
export function noteSleptThrough({ id, peerJid: peer, startedAt }: CallSession): void {
  waiting().calls.push({ id, peer, ts: serverNow() - (Date.now() - startedAt) })
  lookLater()
}
