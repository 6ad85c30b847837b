import { log } from '@/core/log/logger'
import { detectPlatform } from '@/core/platform/detect'
import { resourcesOf } from '@/core/session/contactOf'
import { signal } from '@/core/signal'
import { wait } from '@/core/wait'
import { type Call, callTimer } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { noteCallEvent, noteMissed } from '@/calls/lifecycle/callNotes'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { currentCall, endLocally, isGoing } from '@/calls/lifecycle/currentCall'
import { isDealtWithById, settleCall } from '@/calls/lifecycle/dealtCalls'
import { callReport } from '@/calls/report/callReport'
import { captureSession } from '@/xmpp/client/captureSession'
import { demandLine } from '@/xmpp/sending/sendConfirmed'

const OUTGOING_MS = 25_000
/** The longest that a caller waits: for a phone that must wake up first, and for a browser tab that nobody looks at. */
export const LONGEST_WAIT_MS = 45_000
const INCOMING_MS = 30_000
const INCOMING_WEB_MS = 55_000
/** From the answer until the microphone there is open: the permission may lie deep in a system's settings. */
const ANSWERED_MS = 60_000
const STALE_GRACE_MS = 20_000

export const NO_MICROPHONE = 'Собеседник ответил, но его микрофон не включился'

const SILENT_DEVICE = '📞 Не ответили. Не все устройства собеседника зазвонят, пока вы не сверите их отпечатки.'

function outgoingNoAnswerMs(peer: string): number {
  const resources = resourcesOf(peer)
  return resources.length === 0 || resources.some((jid) => jid.includes('.web.')) ? LONGEST_WAIT_MS : OUTGOING_MS
}

const incomingNoAnswerMs = (): number => (detectPlatform() === 'web' ? INCOMING_WEB_MS : INCOMING_MS)

function waitOf({ direction, peerJid, answeredAt }: CallSession): number {
  if (answeredAt) return ANSWERED_MS
  return direction === 'outgoing' ? outgoingNoAnswerMs(peerJid) : incomingNoAnswerMs()
}

export const isUnanswered = ({ state }: CallSession): boolean => state === 'proposing' || state === 'ringing'

/** Ends the call when nobody answers it in time. Once more: the time begins anew. */
export function armNoAnswer(call: Call): void {
  const ms = waitOf(call.session)
  call.stopNoAnswer?.()
  call.stopNoAnswer = callTimer(call, ms, () => {
    const { id, peerJid, direction, silentDevice, answeredAt } = call.session
    if (!isGoing(call) || !isUnanswered(call.session)) return
    if (direction === 'outgoing') {
      log.info('call', 'никто не ответил, отзываем приглашение', { id, ms })
      const missing = answeredAt ? 'микрофон собеседника не включился' : 'не ответили'
      callReport('warn', `${missing} за ${Math.round(ms / 1000)} секунд – звонок отозван`)
      void sendCallNotice(peerJid, callStep('retract', id))
      const body = answeredAt ? `📞 ${NO_MICROPHONE}` : silentDevice && SILENT_DEVICE
      noteCallEvent(peerJid, 'no-answer', body ? { body } : {})
      endLocally(call, 'ended', answeredAt ? NO_MICROPHONE : 'Не ответили')
    } else if (!dropStaleRinging()) {
      log.info('call', 'входящий звонок никто не взял', { id })
      callReport('warn', 'звонок не взяли – гасим')
      void ringOut(call)
    }
  })
}

/** What the line brought is decrypted by then. */
const OPENED_MS = 1000

/** Another own device may have taken the call, whose word isn't here yet: this one slept, or has no line. */
async function ringOut(call: Call): Promise<void> {
  const { session } = call
  const { client, sameAccount } = captureSession()
  call.sleptThrough = true
  endLocally(call, 'ended', 'Пропущенный звонок')
  const answers = () =>
    demandLine(client!).then(
      () => true,
      () => false,
    )
  const isHeard = client !== null && (await answers())
  if (isHeard) await wait(OPENED_MS)
  if (!sameAccount() || isDealtWithById(session.id, session.peerJid)) return
  if (!isHeard) return sleptThrough.tell(session)
  settleCall(session.id)
  noteMissed(session)
}

const sleptThrough = signal<[CallSession]>()

/** Tells of an incoming call that nobody here has heard to its end. */
export const onSleptThrough = sleptThrough.subscribe

/** A page that slept rings on for a call that is long over: by its timer, or by its return to the screen, it ends. */
export function dropStaleRinging(): boolean {
  const call = currentCall()
  if (!call || !isUnanswered(call.session)) return false
  const { session } = call
  const { id, startedAt, answeredAt, direction } = session
  const age = Date.now() - (answeredAt ?? startedAt)
  if (age <= waitOf(session) + STALE_GRACE_MS) return false
  log.info('call', 'звонок протух, пока нас не было', { id, seconds: Math.round(age / 1000) })
  callReport('warn', 'звонок отменён: никто не ответил')
  call.sleptThrough = true
  endLocally(call, 'ended', 'Пропущенный звонок')
  if (direction === 'incoming') sleptThrough.tell(session)
  return true
}
