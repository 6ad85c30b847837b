import { bareJid, jidDomain, localPart, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { askForServers } from '@/calls/jingle/prepareMedia'
import { acceptIncoming } from '@/calls/lifecycle/answerCall'
import { takeAutoAccept } from '@/calls/lifecycle/autoAccept'
import { newCall, untilOver } from '@/calls/lifecycle/call'
import { callStep, proposal, sendCallMessage, sendCallNotice } from '@/calls/lifecycle/callMessages'
import type { CallMedia, CallSession } from '@/calls/lifecycle/callSession'
import { currentCall, endLocally, isGoing, liveCall, setCurrentCall, silenceTones } from '@/calls/lifecycle/currentCall'
import { armNoAnswer, isUnanswered } from '@/calls/lifecycle/noAnswer'
import { watchNativeAnswer } from '@/calls/lifecycle/nativeAnswer'
import { nativeCallScreen } from '@/calls/ports'
import { callReport, startCallReport } from '@/calls/report/callReport'
import { requireSupport } from '@/calls/sealing/callSupport'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Whether somebody may make this device ring: only people whose presence the user wants. */
export function mayCall(from: string): boolean {
  const local = getLocalJid()
  const peer = bareJid(from)
  const contact = useSession.getState().contacts.find(({ jid }) => jid === peer)
  return (
    !sameBareJid(local, peer) &&
    jidDomain(peer) === jidDomain(local) &&
    !isRoom(contact) &&
    (contact?.subscription === 'to' || contact?.subscription === 'both')
  )
}

/** Ids of calls that are over: a signal on its way mustn't make them ring again. */
const overIds: string[] = []
const KEPT_IDS = 32

const ringing = (id: string) => callStep('ringing', id)

/** Somebody calls from that device. `initiate`: an offer that came without an invitation. */
export async function onProposal(
  from: string,
  id: string,
  asked: readonly (string | undefined)[],
  initiate?: Element,
): Promise<void> {
  if (!id || overIds.includes(id)) return
  const peerJid = bareJid(from)
  const live = liveCall()
  if (live && live.session.id === id) {
    const rings =
      live.session.direction === 'incoming' && live.session.peerJid === peerJid && isUnanswered(live.session)
    if (!rings) return
    void sendCallNotice(from, ringing(id))
    if (takeAutoAccept(id, peerJid)) await acceptIncoming()
    return
  }
  // Who calls again has given up the first call, though we may not have heard of it: his program may have died.
  const callsAgain = live?.session.peerJid === peerJid && live.session.state !== 'active'
  const crossing = callsAgain && live.session.direction === 'outgoing' && isUnanswered(live.session)
  // Both call each other at once: the call with the lower id comes about. A program that has just started missed ours.
  if (crossing && live.session.id < id) return sendCallNotice(from, proposal(live.session.id, live.session.media))
  if (live && !callsAgain) return sendCallMessage(from, callStep('busy', id))
  if (crossing) {
    callReport('info', 'встречный звонок – соединяем с ним')
    void sendCallNotice(peerJid, callStep('retract', live.session.id))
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
  const session: CallSession = { id, peerJid, direction: 'incoming', media, state: 'ringing', startedAt: Date.now() }
  const call = newCall(session, 'responder', from)
  if (initiate) call.parkedInitiate = { from, jingle: initiate }
  setCurrentCall(call)
  untilOver(call, () => {
    overIds.push(id)
    if (overIds.length > KEPT_IDS) overIds.shift()
  })
  if (!isGoing(call) || call !== currentCall()) return
  armNoAnswer(call)
  if (crossing) return acceptIncoming()

  watchNativeAnswer(call)
  void sendCallNotice(from, ringing(id))
  showOnPhone(session)
  // Both would keep the other one waiting after the answer.
  void askForServers(call)
  requireSupport(from).catch(() => {}) // the answer itself says what is wrong
  if (!takeAutoAccept(id, peerJid)) return
  log.info('call', 'снимаем трубку по нажатию на уведомлении')
  callReport('ok', 'ответ по нажатию на уведомлении')
  await acceptIncoming()
}

function showOnPhone({ id: sid, peerJid: from, media }: CallSession): void {
  const name = useSession.getState().contacts.find(({ jid }) => jid === from)?.name
  const notice = { sid, from, fromName: name || localPart(from) || from, video: media.includes('video') }
  nativeCallScreen.show(notice).catch((error: unknown) => log.warn('call', 'incoming call notification failed', error))
}
