import { errorText, userErrorText } from '@/core/errorText'
import { bareJid, jidDomain, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { makeId } from '@/core/ids'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { prepareOffer, sendOffer } from '@/calls/jingle/offerAndAnswer'
import { prepareMedia } from '@/calls/jingle/prepareMedia'
import { notifyJingle } from '@/calls/jingle/sendJingle'
import { type Call, newCall, untilOver } from '@/calls/lifecycle/call'
import { type CallStep, callStep, proposal, sendCallMessage, sendCallNotice } from '@/calls/lifecycle/callMessages'
import type { CallMedia } from '@/calls/lifecycle/callSession'
import { LineBroke, NO_LINE, takeVoice } from '@/calls/lifecycle/callVoice'
import { emit, endLocally, isGoing, liveCall, setCurrentCall, setState, toast } from '@/calls/lifecycle/currentCall'
import { failCall } from '@/calls/lifecycle/endCall'
import { repeatWithEachLine, sayAgain } from '@/calls/lifecycle/lastWord'
import { armNoAnswer, isUnanswered } from '@/calls/lifecycle/noAnswer'
import { tellOwnTalk } from '@/calls/lifecycle/ownTalks'
import { armSilence, endSilence, watchSilentDevices } from '@/calls/lifecycle/silentDevices'
import { wakePeerForCall } from '@/calls/ports'
import { armConnecting } from '@/calls/recovery/callRecovery'
import { callReport, startCallReport } from '@/calls/report/callReport'
import { withTimeout } from '@/core/withTimeout'
import { isDeviceListRefused, isDeviceListUnreadable } from '@/crypto/manager/deviceLists'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { ControlNotSealed } from '@/xmpp/ports'

const MIC_WAIT_MS = 30_000
export const MIC_PROMPT_NOTE = 'Разрешите микрофон: запрос рядом с адресной строкой или в окне системы'

/** Also for an address that nobody has. */
const NOT_ACCEPTED = 'Позвонить можно, когда собеседник примет вас в контакты. Если ответа нет, проверьте адрес.'

/** Calls somebody. Rejects only when no call can begin now; what fails later is told as an event. */
export async function startOutgoing(peer: string, media: readonly CallMedia[]): Promise<void> {
  const client = getXmpp()
  const local = getLocalJid()
  if (!client || !local) throw new Error(NO_LINE)
  if (liveCall()) throw new Error('Звонок уже идёт')
  if (useSession.getState().conn !== 'online') throw new Error(NO_LINE)
  const peerJid = bareJid(peer)
  // Nothing encrypted reaches another server: people there would answer and then hear nothing.
  if (jidDomain(peerJid) !== jidDomain(local)) throw new Error('Позвонить можно только собеседнику со своего сервера')

  const { resources: known = [], subscription } = personOf(peerJid) ?? {}
  // His device rings only for people whose presence he wants.
  if (subscription === 'none' || subscription === 'to') throw new Error(NOT_ACCEPTED)

  const device = known[0] ?? (jidResource(peer) ? peer : undefined)
  log.info('call', 'startOutgoing', { peerJid, device, media, known })
  startCallReport(`Исходящий ${media.includes('video') ? 'видеозвонок' : 'звонок'} → ${peerJid}`)
  callReport('info', 'ресурсы собеседника:', { known, chosen: device ?? '(bare JID)' })

  const id = makeId('call')
  const session = { id, peerJid, direction: 'outgoing', media, state: 'proposing', startedAt: Date.now() } as const
  const call = newCall(session, 'initiator', device)
  setCurrentCall(call)
  await ring(call, client)
}

/**
 * Whoever opens the program while he is being called has missed the invitation. A device that comes back keeps its
 * address and often never left, so each presence counts.
 */
function ringNewDevices(call: Call, client: XmppClient): void {
  const { id, peerJid, media } = call.session
  const greet = ({ name, attrs: { from = '', type } }: Element) => {
    const isNew = name === 'presence' && !type && jidResource(from) && bareJid(from) === peerJid
    if (isNew && isUnanswered(call.session)) void sendCallNotice(from, proposal(id, media))
  }
  client.on('stanza', greet)
  untilOver(call, () => client.removeListener('stanza', greet))
}

/** Why nothing could be encrypted for that person, when it lies with his devices. */
function whyUnsealed(peer: string, error: unknown): string | null {
  const refusal = error instanceof ControlNotSealed ? error.refusal : undefined
  if (refusal && isDeviceListRefused(peer)) return NOT_ACCEPTED
  if (refusal?.reason === 'no_devices' && !isDeviceListUnreadable(peer)) return 'Собеседник ещё не входил в Tremzor'
  return refusal?.reason === 'no_trusted' ? refusal.message : null
}

async function ring(call: Call, client: XmppClient): Promise<void> {
  const { id, peerJid, media } = call.session
  let proposed = false
  const withdraw = () => {
    callReport('info', 'приглашение отозвано')
    return sendCallNotice(peerJid, callStep('retract', id))
  }
  try {
    if (!(await takeVoice(call))) return
    const hints = [xml('request', { xmlns: NS.RECEIPTS }), xml('store', { xmlns: NS.HINTS })]
    await sendCallMessage(peerJid, proposal(id, media), ...hints)
      .finally(() => watchSilentDevices(call)) // encryption has read the list of devices
      .catch((error: unknown) => {
        throw new Error(whyUnsealed(peerJid, error) ?? userErrorText(error), { cause: error })
      })
    proposed = true
    if (!isGoing(call)) return void withdraw()
    log.info('call', 'JMI propose sent')
    callReport('ok', 'приглашение отправлено (JMI propose), ждём ответа')
    ringNewDevices(call, client)
    call.lastWord = () => sendCallMessage(peerJid, proposal(id, media))
    repeatWithEachLine(call)
    wakePeerForCall(peerJid, id, media).catch(() => {}) // somebody awake hears it all the same
    setState(call, { note: MIC_PROMPT_NOTE })

    const timeout = 'Нет ответа на запрос микрофона. Разрешите доступ и позвоните снова'
    // Who hangs up may leave the browser's question open.
    const over = new Promise<undefined>((resolve) => untilOver(call, () => resolve(undefined)))
    const prepared = await Promise.race([withTimeout(prepareMedia(call), MIC_WAIT_MS, timeout), over])
    if (!prepared || !isGoing(call)) return
    const blind = media.includes('video') && !prepared.localStream?.getVideoTracks().length
    if (blind) log.warn('call', 'video call without a camera')
    setState(call, {
      note: undefined,
      ...(blind && { error: 'Камера недоступна – звонок может быть только с приёмом видео' }),
      ...(call.session.state === 'proposing' && { state: 'ringing' }),
    })
    prepareOffer(call).catch(() => {}) // whoever needs it says so
    // Also when the peer's "ringing" was faster: it says nothing when it gives up.
    if (isUnanswered(call.session)) {
      armNoAnswer(call)
      armSilence(call)
    }
  } catch (error) {
    if (!isGoing(call)) return
    const message = errorText(error)
    log.error('call', 'startOutgoing failed', error)
    callReport('error', 'не удалось начать звонок:', message)
    if (error instanceof LineBroke) {
      // As for whoever knows before he calls: nothing stays over the chats once the line is back.
      endLocally(call, 'ended')
      return toast(message)
    }
    if (proposed) void withdraw()
    failCall(call, message)
    emit({ type: 'error', message })
  }
}

/** The device must not wait for a call that it doesn't get. */
export const turnAway = (device: string, id: string, reason: 'alternative-session' | 'success'): Promise<void> =>
  notifyJingle(device, id, 'session-terminate', [xml('reason', {}, xml(reason))])

/**
 * The peer has answered or declined, perhaps on a new phone. His other devices don't believe that one yet, and would ring on,
 * but they believe us.
 */
export function tellOtherDevices({ session }: Call, step: CallStep & ('accept' | 'reject')): void {
  void sendCallNotice(session.peerJid, callStep(step, session.id))
}

/** A device of the peer has taken the call. Of several the first one gets it, and the others hear so at once. */
export async function onProceed(call: Call, device: string): Promise<void> {
  const { session, role, negotiation, voice, turnedAway, peerFullJid } = call
  if (role !== 'initiator' || !isGoing(call)) return
  if (isUnanswered(session)) tellOwnTalk(call)
  else {
    if (device === peerFullJid) return sayAgain(call)
    // Where the server hands out the voice, the later one has it, and the first has ended by itself.
    const isLater = voice?.coordinated === true && !negotiation.remoteSet
    turnedAway.add(isLater ? peerFullJid! : device)
    if (!isLater) {
      callReport('info', `ответило ещё одно устройство, разговор уже идёт с другим: ${device}`)
      return turnAway(device, session.id, 'alternative-session')
    }
  }
  if (!session.answeredAt) tellOtherDevices(call, 'accept')
  call.peerFullJid = device
  call.lastWord = undefined // the invitation is answered, and the offer may take a moment
  callReport('ok', `собеседник принял (proceed) с устройства ${device}`)
  setState(call, { state: 'connecting' })
  endSilence(call)
  armConnecting(call)
  await sendOffer(call, device)
}
