import { bareJid, jidDomain, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isRoom } from '@/core/session/contact'
import { personOf, resourcesOf } from '@/core/session/contactOf'
import { askForServers } from '@/calls/jingle/prepareMedia'
import { acceptIncoming } from '@/calls/lifecycle/answerCall'
import { takeAutoAccept } from '@/calls/lifecycle/answeredAhead'
import { type Call, newCall, untilOver } from '@/calls/lifecycle/call'
import { callStep, proposal, sendCallMessage, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { noteMissed } from '@/calls/lifecycle/callNotes'
import type { CallMedia, CallSession } from '@/calls/lifecycle/callSession'
import {
  currentCall,
  endLocally,
  isGoing,
  isOver,
  liveCall,
  setCurrentCall,
  silenceTones,
} from '@/calls/lifecycle/currentCall'
import { isDealtWithById, refusalOf, settleCall } from '@/calls/lifecycle/dealtCalls'
import { refuse } from '@/calls/lifecycle/endCall'
import { sayAgain } from '@/calls/lifecycle/lastWord'
import { armNoAnswer, isUnanswered } from '@/calls/lifecycle/noAnswer'
import { watchNativeAnswer } from '@/calls/lifecycle/nativeAnswer'
import { nativeCallScreen } from '@/calls/ports'
import { callReport, startCallReport } from '@/calls/report/callReport'
import { requireSupport } from '@/calls/sealing/callSupport'
import { chatName } from '@/core/chatprefs/chatName'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Whether somebody may make this device ring: only people whose presence the user wants. */
export function mayCall(from: string): boolean {
  const local = getLocalJid()
  const peer = bareJid(from)
  const contact = personOf(peer)
  return (
    !sameBareJid(local, peer) &&
    jidDomain(peer) === jidDomain(local) &&
    !isRoom(contact) &&
    (contact?.subscription === 'to' || contact?.subscription === 'both')
  )
}

/** One program holds one call: who calls again from there, or is gone from there, has lost the first. */
function hasLost({ session, peerFullJid }: Call, from: string): boolean {
  if (session.state !== 'active') return true
  return from === peerFullJid || !resourcesOf(session.peerJid).includes(peerFullJid ?? '')
}

const MOVE_MS = 2000

/** Who goes on with a talk on his other device ends it on the first one, and may be heard in either order. */
const endsNow = (live: Call): Promise<boolean> =>
  new Promise((resolve) => {
    const forget = untilOver(live, () => resolve(true))
    setTimeout(() => {
      resolve(false)
      forget()
    }, MOVE_MS)
  })

const ringing = (id: string) => callStep('ringing', id)

/** The talk isn't disturbed; the chat tells later who called. */
function answerBusy(from: string, id: string): Promise<void> {
  if (settleCall(id)) noteMissed({ id, peerJid: bareJid(from) })
  return sendCallMessage(from, callStep('busy', id))
}

/** Somebody calls from that device. `initiate`: an offer that came without an invitation. */
export async function onProposal(
  from: string,
  id: string,
  asked: readonly (string | undefined)[],
  initiate?: Element,
): Promise<void> {
  if (!id) return
  const peerJid = bareJid(from)
  const live = liveCall()
  const refusal = refusalOf(id)
  if (refusal) {
    refuse(from, refusal)
    if (live?.session.peerJid === peerJid) sayAgain(live) // the user calls back, which he hadn't heard either
  }
  if (refusal || isOver(id)) return
  if (live && live.session.id === id) {
    if (live.session.direction !== 'incoming' || live.session.peerJid !== peerJid) return
    if (!isUnanswered(live.session)) return sayAgain(live) // he missed the answer
    void sendCallNotice(from, ringing(id))
    if (takeAutoAccept(id, peerJid)) await acceptIncoming()
    return
  }
  if (isDealtWithById(id, peerJid)) return // on another device, which said so first
  // Who calls again has given up the first call, though we may not have heard of it: his program may have died.
  const callsAgain = live?.session.peerJid === peerJid && hasLost(live, from)
  const crossing = callsAgain && live.session.direction === 'outgoing' && isUnanswered(live.session)
  // Both call each other at once: the call with the lower id comes about. A program that has just started missed ours.
  if (crossing && live.session.id < id) {
    settleCall(id)
    return sendCallNotice(from, proposal(live.session.id, live.session.media))
  }
  if (live && !callsAgain) {
    const { sameAccount } = captureSession()
    const isMoved = live.session.peerJid === peerJid && (await endsNow(live))
    if (!sameAccount()) return
    return isMoved ? onProposal(from, id, asked, initiate) : answerBusy(from, id)
  }
  if (crossing) {
    callReport('info', 'встречный звонок – соединяем с ним')
    void sendCallNotice(peerJid, callStep('accept', live.session.id)) // on his other devices it wasn't missed
  }
  if (callsAgain) {
    silenceTones()
    endLocally(live, 'ended')
  }

  const kinds = new Set(asked.filter((kind): kind is CallMedia => kind === 'audio' || kind === 'video'))
  const offered = kinds.size > 0 ? [...kinds] : (['audio'] as const)
  // A call that crosses ours is taken without a question: it opens no camera that the user didn't ask for.
  const media = crossing ? live.session.media : offered
  startCallReport(`Входящий звонок от ${from}`)
  callReport('info', 'медиа в приглашении:', media)
  const session: CallSession = {
    id,
    peerJid,
    direction: 'incoming',
    media,
    state: 'ringing',
    startedAt: Date.now(),
    ...(crossing && { crossed: true }),
  }
  const call = newCall(session, 'responder', from)
  if (initiate) call.parkedInitiate = { from, jingle: initiate }
  untilOver(call, () => {
    if (!call.sleptThrough) settleCall(id)
  })
  setCurrentCall(call)
  if (!isGoing(call) || call !== currentCall()) return
  armNoAnswer(call)
  if (crossing) return acceptIncoming()

  watchNativeAnswer(call)
  void sendCallNotice(from, ringing(id))
  showOnPhone(call)
  // Both would keep the other one waiting after the answer.
  void askForServers(call)
  requireSupport(from).catch(() => {}) // the answer itself says what is wrong
  if (!takeAutoAccept(id, peerJid)) return
  log.info('call', 'снимаем трубку по нажатию на уведомлении')
  callReport('ok', 'ответ по нажатию на уведомлении')
  await acceptIncoming()
}

function showOnPhone(call: Call): void {
  const { id: sid, peerJid: from, media } = call.session
  const notice = { sid, from, fromName: chatName(from), video: media.includes('video') }
  nativeCallScreen
    .show(notice, () => isGoing(call) && isUnanswered(call.session))
    .catch((error: unknown) => log.warn('call', 'incoming call notification failed', error))
}
