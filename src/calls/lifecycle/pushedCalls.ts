import { NS } from '@/core/namespaces'
import { wait } from '@/core/wait'
import { onAnnounced } from '@/core/appBus'
import { normalizeInviteAnswer } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { acceptIncoming } from '@/calls/lifecycle/answerCall'
import { closeAutoAccept, openAutoAccept } from '@/calls/lifecycle/answeredAhead'
import { callStep, sendCallMessage } from '@/calls/lifecycle/callMessages'
import { noteSleptThrough } from '@/calls/lifecycle/callsWhileAway'
import { noteRefusal } from '@/calls/lifecycle/dealtCalls'
import { currentCall, liveCall } from '@/calls/lifecycle/currentCall'
import { rejectIncoming } from '@/calls/lifecycle/endCall'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { dropStaleRinging, isUnanswered, LONGEST_WAIT_MS, onSleptThrough } from '@/calls/lifecycle/noAnswer'
import { nativeCallScreen, type NativeCallIntent } from '@/calls/ports'
import { callReport } from '@/calls/report/callReport'
import { xml } from '@/xmpp/client/createXmppClient'

/*
 * A push woke this phone, and the user answered on the phone's own call screen before the program knew of the call. So
 * it asks the caller for the invitation that it missed, and takes the call as soon as that is here.
 */

const ASK_EVERY_MS = 1000

const isRingingHere = () => {
  const session = liveCall()?.session
  return session?.direction === 'incoming' && isUnanswered(session) ? session : undefined
}

/** True once there is nothing more to ask for: the caller was asked, or a call is there already. */
async function askForInvitation(sid: string, from: string): Promise<boolean> {
  const peer = bareJid(from)
  const ringing = isRingingHere()
  if (liveCall()) {
    if (ringing?.id === sid && ringing.peerJid === peer) await acceptIncoming()
    return true
  }
  if (!mayCall(from)) return false // the contacts may not be read yet
  openAutoAccept(sid, peer)
  callReport('info', 'запрашиваем защищённое приглашение после пробуждения', sid)
  try {
    await sendCallMessage(peer, xml('request', { xmlns: NS.CALL_ENCRYPTED, id: sid }))
    return true
  } catch (error) {
    log.warn('call', 'encrypted pushed call request failed', error)
    return false
  }
}

/** Answers a call that the user accepted on the phone's own screen. A phone that woke up needs a while to get online. */
export async function acceptPushedCall(sid: string, from: string): Promise<void> {
  if (!sid || sid.length > 256 || !from) return
  const giveUpAt = Date.now() + LONGEST_WAIT_MS
  while (!(await askForInvitation(sid, from)) && Date.now() < giveUpAt) await wait(ASK_EVERY_MS)
}

async function takeNativeAnswer(): Promise<void> {
  let intent: NativeCallIntent | null = null
  try {
    intent = await nativeCallScreen.takeIntent()
  } catch {
    // The next look may find it.
  }
  if (!intent) return
  const { action, sid, from } = intent
  const answer = normalizeInviteAnswer(action)
  const session = currentCall()?.session
  if (answer === 'decline') {
    if (session && (!sid || sid === session.id) && (!from || bareJid(from) === session.peerJid)) rejectIncoming()
    else if (sid && from) noteRefusal(callStep('reject', sid))
  } else if (answer === 'accept') {
    if (sid && from) await acceptPushedCall(sid, from)
    else if (isRingingHere()) await acceptIncoming()
    else closeAutoAccept()
  }
}

export function startPushedCalls(): void {
  const look = () => void takeNativeAnswer()
  onAnnounced('tremzor-call-decline', look)
  onAnnounced('tremzor-call-intent', (answer) => answer === 'accept' && look())
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'visible') return
    look()
    dropStaleRinging()
  })
  onSleptThrough(noteSleptThrough)
  look() // one that came before the page
}
