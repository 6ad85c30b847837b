import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { callElementOf } from '@/calls/callElements'
import type { Call } from '@/calls/lifecycle/call'
import { callStep, isMicrophoneRefusal, proposal, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { noteMissed } from '@/calls/lifecycle/callNotes'
import { currentCall, endLocally, isOver, liveCall, setState } from '@/calls/lifecycle/currentCall'
import { dealtWithAsCallerSays, dealtWithElsewhere, noteRefusal } from '@/calls/lifecycle/dealtCalls'
import { mayCall, onProposal } from '@/calls/lifecycle/incomingProposal'
import { armNoAnswer, isUnanswered, NO_MICROPHONE } from '@/calls/lifecycle/noAnswer'
import { endTalkElsewhere, noteTalkElsewhere } from '@/calls/lifecycle/ownTalks'
import { onProceed, tellOtherDevices, turnAway } from '@/calls/lifecycle/startCall'
import { endSilence } from '@/calls/lifecycle/silentDevices'
import { nativeCallScreen } from '@/calls/ports'
import { callReport } from '@/calls/report/callReport'
import { requireSupport } from '@/calls/sealing/callSupport'
import { loseVoice } from '@/calls/voice/voiceOwnership'
import { serverNow } from '@/core/serverTime'
import { resourcesOf } from '@/core/session/contactOf'
import { controlAge, isSaidHere } from '@/crypto/control/openControl'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { LONGEST_CALL_MS } from '@/xmpp/ports'

const PROPOSE_AGAIN_MS = 3000
/** What was said before that may be about a talk that is over. */
const JUST_NOW_MS = 60_000

const warnOf = (text: string) => (error: unknown) => log.warn('call', text, error)

/** Takes a step of a call that came encrypted. */
export function takeCallMessage(message: Element): void {
  const step = callElementOf(message)
  const from = message.attrs.from ?? ''
  if (!step) return
  const { id = '' } = step.attrs
  const sender = bareJid(from)
  const call = currentCall()

  if (step.name === 'request') {
    if (call && call.session.id === id && call.session.peerJid === sender) proposeAgain(call, from)
  } else if (step.name === 'propose') {
    const media = step.getChildren('description').map(({ attrs }) => attrs.media)
    if (mayCall(from)) onProposal(from, id, media).catch(warnOf('authenticated call proposal failed'))
  } else if (sender === bareJid(getLocalJid())) onOwnDevice(step.name, id, message)
  else if (!call || call.session.id !== id) {
    log.info('call', 'a step of another call', { step: step.name })
    if (step.name === 'proceed' && isOver(id)) void turnAway(from, id, 'success') // our goodbye got lost
    if (step.name === 'accept' || step.name === 'reject') dealtWithAsCallerSays(sender, id)
  } else if (sender === call.session.peerJid) onPeer(call, step, from)
}

/** Another device of the account has answered or declined, now or while this one was away. */
function onOwnDevice(step: string, id: string, message: Element): void {
  const age = controlAge(message)
  if (step === 'finish') endTalkElsewhere(id)
  if (step === 'reject') noteRefusal(callStep('reject', id))
  else if (step !== 'accept') return
  const saidAt = serverNow() - age
  dealtWithElsewhere(id, saidAt)
  // He talks there, and a cabin here would go on hearing him. Of this device's own calls the archive tells too.
  const isTalk = step === 'accept' && age < JUST_NOW_MS && !isSaidHere(message) && !liveCall()
  if (isTalk && noteTalkElsewhere(id, saidAt, message.attrs.from!)) loseVoice()
  // The invitation may still be on its way here, and a push may have made the phone ring without it.
  if (!liveCall() && age < LONGEST_CALL_MS) nativeCallScreen.hide().catch(warnOf('incoming call notification stays'))
}

/**
 * Two devices of the peer can answer at once. The one that we don't talk to hangs up in the end, which is nothing to
 * us as long as ours is there.
 */
export function isOtherDevice(call: Call, from: string): boolean {
  const { everConnected, peerFullJid, session, turnedAway, restart } = call
  if (turnedAway.has(from)) return true
  if (restart.peerGuessed) return false // the real one may be speaking
  return (
    everConnected &&
    from !== peerFullJid &&
    peerFullJid !== undefined &&
    resourcesOf(session.peerJid).includes(peerFullJid)
  )
}

function onPeer(call: Call, element: Element, from: string): void {
  const step = element.name
  const { session } = call
  const { id, peerJid, direction, state } = session
  const calling = direction === 'outgoing' && isUnanswered(session)
  if (step === 'proceed') onProceed(call, from).catch(warnOf('authenticated call proceed failed'))
  else if (step === 'reject' && !isUnanswered(session) && from !== call.peerFullJid)
    callReport('info', 'отбой с другого устройства собеседника – разговор продолжается', from)
  else if (direction === 'outgoing' && !call.everConnected && isMicrophoneRefusal(element)) {
    callReport('warn', 'микрофон собеседника не включился')
    endLocally(call, 'failed', NO_MICROPHONE)
  } else if (step === 'reject' || step === 'retract') {
    log.info('call', '[call] peer reject/retract')
    callReport('warn', step === 'reject' ? 'собеседник отклонил звонок' : 'звонок отозван')
    // He gave up as the user answered, who else would take it for a fault.
    const isLate = step === 'retract' && direction === 'incoming' && state === 'connecting' && !call.everConnected
    if (isLate || (step === 'retract' && direction === 'incoming' && isUnanswered(session))) noteMissed(session)
    if (step === 'reject' && calling) tellOtherDevices(call, 'reject')
    endLocally(call, 'ended', isLate ? 'Собеседник уже положил трубку' : undefined)
  } else if (step === 'busy' && calling) {
    log.info('call', '[call] peer busy')
    callReport('warn', 'собеседник занят другим звонком')
    void sendCallNotice(peerJid, callStep('retract', id)) // the other devices still ring
    endLocally(call, 'failed', 'Собеседник сейчас в другом звонке')
  } else if (step === 'finish') {
    const runs = state === 'active' || state === 'connecting' || session.answeredAt !== undefined
    log.info('call', runs ? '[call] peer finish' : '[call] ignore early finish in state', state)
    if (runs && !isOtherDevice(call, from)) endLocally(call, 'ended')
  } else if (step === 'ringing' && calling) {
    callReport('ok', 'у собеседника пошёл звонок (ringing)')
    setState(call, { state: 'ringing' })
    endSilence(call)
    requireSupport(from).catch(() => {}) // known by the time of the answer
  } else if (step === 'accept' && calling) onAnswered(call)
  else if (step === 'accept' && isUnanswered(session)) dealtWithElsewhere(id)
  else if (step === 'accept') log.info('call', '[call] JMI accept (media via jingle)')
}

/** He is still asked for his microphone, or it opens slowly: no time to give up. */
function onAnswered(call: Call): void {
  if (call.session.answeredAt) return
  callReport('ok', 'собеседник ответил, его микрофон включается')
  tellOtherDevices(call, 'accept')
  setState(call, { state: 'ringing', answeredAt: Date.now() })
  endSilence(call)
  armNoAnswer(call)
}

/** A device that a push has woken missed the invitation. */
function proposeAgain(call: Call, device: string): void {
  const { session, proposedAgainAt } = call
  if (session.direction !== 'outgoing' || !isUnanswered(session) || Date.now() - proposedAgainAt < PROPOSE_AGAIN_MS)
    return
  call.proposedAgainAt = Date.now()
  void sendCallNotice(device, proposal(session.id, session.media))
}
