import { chatName } from '@/core/chatprefs/chatName'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { enrolledLinkHash } from '@/link/device/enrollment'
import { constantTimeEqual, linkPinProof, newLinkNonce, pinHashProof } from '@/link/device/passwordProof'
import { parsePinHash } from '@/link/device/pinHash'
import { ownLinkKind } from '@/link/frames/packet'
import { linkBodyChallenge, linkBodyProof } from '@/link/frames/packetBodies'
import { sendLinkPacket } from '@/link/frames/sendPacket'
import { formatLinkWait, PIN_FAILS_PER_LEVEL, pinAttemptLimiter } from '@/link/session/attemptLimiter'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { callerOf, type IncomingPacket, isAskedKind, isSessionPacket } from '@/link/session/incoming'
import { isRosterPerson, linkOwner, ownCardOpen, ownNumber } from '@/link/session/linkAccount'
import { noticeVisit } from '@/link/session/noticeVisit'
import { sendFromHere, sendLinkDeny } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import {
  captureWork,
  clearSessionWork,
  goIdle,
  password,
  patchLinkSession,
  type PendingChallenge,
  setLinkSession,
  setPassword,
  whileSessionRuns,
  work,
} from '@/link/session/sessionWork'
import { startLinkDesk } from '@/link/session/startDesk'
import { startLinkWaitTimer, stopLinkWaitTimer } from '@/link/session/waitTimer'
import { watchLinkPair } from '@/link/session/watchPair'

/** Runs a step that waits. Whatever breaks in it ends the request, if it is still that one. */
async function check(step: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
  const isCurrent = captureWork()
  try {
    await step(isCurrent)
  } catch (error) {
    log.warn('xmpp', 'Link password check failed', error)
    if (isCurrent()) goIdle('Не удалось проверить PIN. Попробуйте снова.')
  }
}

/** The computer's side: asks for a proof of the password instead of asking its owner. */
export function challengePassword(packet: IncomingPacket): void {
  const { peer, route, sid } = packet
  const wait = pinAttemptLimiter.wait(peer, Date.now())
  if (wait > 0) {
    log.warn('xmpp', 'Link password entry is locked', { peer, seconds: Math.ceil(wait / 1000) })
    return sendLinkDeny(route, sid, 'wait')
  }
  clearSessionWork()
  setPassword()
  work.route = route
  setLinkSession({ ...callerOf(packet), phase: 'pin', note: 'Проверяем PIN. Экран ещё закрыт.' })
  startLinkWaitTimer(sid)
  watchLinkPair(peer)
  if (getLinkSession().sid !== sid) return
  const hash = enrolledLinkHash(linkOwner())
  const parsed = parsePinHash(hash)
  if (!parsed) {
    sendLinkDeny(route, sid, 'nopin')
    return goIdle()
  }
  const challenge: PendingChallenge = { sid, nonce: newLinkNonce(), hash, sent: false, judging: false }
  work.challenge = challenge
  const body = JSON.stringify({ iter: parsed.iter, salt: parsed.salt, nonce: challenge.nonce })
  void check(async () => {
    await sendLinkPacket(route, { action: 'challenge', sid, id: ownNumber(), kind: ownLinkKind(), body })
    challenge.sent = true
  })
  // Else he could begin one after the other, and keep everybody out.
  whileSessionRuns('challenge', () => {
    if (challenge.sent && !challenge.judging) pinAttemptLimiter.fail(peer, Date.now())
  })
}

/** The caller's side: proves that the user typed the password. */
export function answerChallenge(packet: IncomingPacket): void {
  if (!isAskedKind(packet)) return
  const { route, sid } = packet
  const challenge = linkBodyChallenge(packet)
  if (!challenge) return goIdle('Компьютер прислал пустую проверку.')
  work.route = route
  patchLinkSession({ peerId: packet.id, peerKind: packet.kind })
  const { typed } = password
  void check(async (isCurrent) => {
    const mac = await linkPinProof(typed, challenge.iter, challenge.salt, challenge.nonce)
    if (!isCurrent() || getLinkSession().phase !== 'out' || !isSessionPacket(packet)) return
    if (!mac) return goIdle('PIN не удалось проверить.')
    if (sendFromHere(route, 'proof', sid, { mac })) return goIdle('Проверка не отправилась.')
    setPassword({ ...password, typed: '' })
    patchLinkSession({ phase: 'pin', note: 'Проверка отправлена. Ждём экран.' })
    startLinkWaitTimer(sid)
  })
}

/** The computer's side: judges the one proof that a challenge gets. */
export function judgeProof(packet: IncomingPacket): void {
  const pending = work.challenge
  if (pending?.judging) return
  if (pending) pending.judging = true
  const mac = linkBodyProof(packet)
  // Only an answer to what went out is a try: anything else can't be compared with anything.
  const asked = pending?.sent && pending.sid === packet.sid ? pending : null
  void check(async (isCurrent) => {
    const expected = asked && (await pinHashProof(asked.hash, asked.nonce))
    if (!isCurrent() || getLinkSession().phase !== 'pin' || !isSessionPacket(packet)) return
    const isShutOut = !isRosterPerson(packet.peer) || isDeniedContact(packet.peer)
    if ((pending && pending.hash !== enrolledLinkHash(linkOwner())) || !ownCardOpen() || isShutOut) {
      sendLinkDeny(packet.route, packet.sid, 'closed')
      return goIdle()
    }
    if (mac && expected && constantTimeEqual(mac, expected)) letIn(packet)
    else refuse(packet, expected !== null)
  })
}

function refuse({ peer, route, sid }: IncomingPacket, counts: boolean): void {
  const now = Date.now()
  const lock = counts ? pinAttemptLimiter.fail(peer, now) : 0
  if (lock > 0) {
    log.warn('xmpp', 'Link password entry locked', { peer, seconds: Math.ceil(lock / 1000) })
    const forAll = pinAttemptLimiter.hostWait(now) > 0
    const who = forAll
      ? 'Много неверных PIN подряд. Вход закрыт для всех на'
      : `${chatName(peer)} ${PIN_FAILS_PER_LEVEL} раз ввёл неверный PIN. Вход закрыт на`
    showToast(`${who} ${formatLinkWait(lock)}.`)
  }
  sendLinkDeny(route, sid, 'pin')
  goIdle('Чужой PIN не подошёл.')
}

function letIn({ peer, route, sid }: IncomingPacket): void {
  pinAttemptLimiter.pass(peer)
  if (sendFromHere(route, 'accept', sid)) return goIdle('Не отправилось')
  stopLinkWaitTimer()
  work.challenge = null
  work.auto = true
  patchLinkSession({ phase: 'up', lost: false, win: true, note: 'PIN подошёл. Открываю экран и управление.' })
  showToast(`${chatName(peer)} вошёл по PIN. Остановить – на плашке «Идёт сеанс».`)
  noticeVisit('Сеанс Линка по паролю', 'Откройте Tremzor, чтобы увидеть сеанс или остановить его.')
  void startLinkDesk()
}
