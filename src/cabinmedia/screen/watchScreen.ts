import { flushRemoteIce } from '@/cabinmedia/link/candidateQueue'
import { openCabin } from '@/cabinmedia/ports'
import { armDeadline, openScreenLink, SCREEN_BROKE } from '@/cabinmedia/screen/openScreenLink'
import {
  deliverScreen,
  dropLink,
  endLinks,
  flushScreenIce,
  isCurrentLink,
  isWatchTurn,
  linksOf,
  raiseWatchTurn,
  type ScreenPeer,
  tellScreen,
} from '@/cabinmedia/screen/screenPeer'
import { CABIN_SCREEN_NS } from '@/cabinmedia/screen/screenRef'
import { ensureScreenServers } from '@/cabinmedia/screen/screenServers'
import {
  cabinScreenState,
  onCabinScreenState,
  setCabinScreenRoom,
  setConnectingNick,
  setWatchedScreen,
  setWatchingScreen,
} from '@/cabinmedia/state/cabinMediaState'
import { LONGEST_AWAY_MS } from '@/cabinmedia/voice/away'
import { jingleAnswerToSdp } from '@/calls/sdp/jingleToSdp'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { setFields } from '@/core/setFields'
import { wait } from '@/core/wait'
import { withTimeout } from '@/core/withTimeout'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { whileConnected } from '@/xmpp/client/whileConnected'

const NO_LINE = 'Нет связи с сервером'
const NO_ANSWER = 'Нет ответа'
/** What he was asked while he was away is lost. Each request after a break has twice as long as the one before. */
const FIRST_ANSWER_MS = 6000
const LONGEST_ANSWER_MS = 48_000
const PAUSE_MS = 1000

let watching: { nick: string; isCurrent: () => boolean; request: Promise<void> } | null = null

/** Asks a member for his screen. Settles once he has the request; rejects with a text for the user. */
export function watchScreen(nick: string): Promise<void> {
  const room = openCabin.room()
  if (!room) return Promise.reject(new Error('Сначала войдите в каюту'))
  const ownNick = contactOf(room)?.mucNick
  if (!nick || nick === ownNick) return Promise.resolve()
  if (watching?.nick === nick && watching.isCurrent()) return watching.request
  if (linksOf('recv').some((peer) => peer.nick === nick && isCurrentLink(peer))) return Promise.resolve()

  return beginWatch(room, nick)
}

/** One of several requests after a break. */
interface Again {
  /** False when he needn't be asked any more. */
  ready: (isCurrent: () => boolean) => Promise<boolean>
  answerMs: number
  /** It came to nothing. */
  retry: () => void
}

function beginWatch(room: string, nick: string, again?: Again): Promise<void> {
  const stopped = stopWatching()
  const turn = raiseWatchTurn()
  const { sameAccount } = captureSession()
  const isCurrent = () => isWatchTurn(turn) && sameAccount() && openCabin.room() === room
  setCabinScreenRoom(room)
  setConnectingNick(nick)
  const request = stopped
    .then(async () => {
      if (!again || (await again.ready(isCurrent))) await ask(room, nick, isCurrent, again)
      else if (isCurrent()) setConnectingNick(null)
    })
    .finally(() => {
      if (watching === mine) watching = null
    })
  const mine = { nick, isCurrent, request }
  watching = mine
  return request
}

/** Whether he shows his screen, once the server connection and he are there. */
function untilShown(room: string, nick: string, isCurrent: () => boolean): Promise<boolean> {
  return new Promise((resolve) => {
    const settle = (isShown: boolean) => {
      for (const undo of undos) undo()
      resolve(isShown)
    }
    const look = () => {
      const { people, sharers } = cabinScreenState()
      const isKnown =
        useSession.getState().conn === 'online' && contactOf(room)?.mucJoined && Object.hasOwn(people, nick)
      if (isKnown || !isCurrent()) settle(isCurrent() && sharers.includes(nick))
    }
    const timer = setTimeout(() => settle(false), LONGEST_AWAY_MS)
    const undos = [() => clearTimeout(timer), useSession.subscribe(look), onCabinScreenState(look)]
    look()
  })
}

/**
 * The way to him broke, but he may show his screen still: whoever watched it doesn't have to choose it again. His way or
 * his server connection may come back later, so he is asked for as long as a voice is waited for.
 */
function watchAgain(
  { room, nick }: Pick<ScreenPeer, 'room' | 'nick'>,
  until = Date.now() + LONGEST_AWAY_MS,
  tries = 0,
): void {
  const retry = () => (Date.now() < until ? watchAgain({ room, nick }, until, tries + 1) : showToast(SCREEN_BROKE))
  const ready = async (isCurrent: () => boolean) => {
    if (tries > 0) await wait(PAUSE_MS)
    return untilShown(room, nick, isCurrent)
  }
  const answerMs = Math.min(FIRST_ANSWER_MS * 2 ** tries, LONGEST_ANSWER_MS)
  beginWatch(room, nick, { ready, answerMs, retry }).catch(retry)
}

async function ask(room: string, nick: string, isCurrent: () => boolean, again?: Again): Promise<void> {
  let peer: ScreenPeer | undefined
  const onBroken = (broken: ScreenPeer, text: string) => {
    if (broken.everConnected) watchAgain(broken)
    else if (again) again.retry()
    else showToast(text)
  }
  try {
    await ensureScreenServers()
    if (!isCurrent()) return
    peer = openScreenLink(nick, `${room}/${nick}`, makeId('rs'), 'recv', onBroken)
    tellScreen(peer, 'SCREEN_WATCH_REQUESTED')
    const { pc } = peer.webrtc
    pc.addTransceiver('video', { direction: 'recvonly' })
    pc.addTransceiver('audio', { direction: 'recvonly' })
    const { sdp } = await peer.webrtc.createOfferFromTransceivers()
    if (!isCurrent() || !isCurrentLink(peer)) return
    setFields(peer, { localOfferSdp: sdp, own: sdpIceCredentials(sdp), toldSdp: sdp })
    const reference = xml('screen', { xmlns: CABIN_SCREEN_NS, room, sharer: nick })
    const { client } = captureSession()
    if (!client) throw new Error(NO_LINE)
    const delivery = deliverScreen(peer, 'session-initiate', sdp, { first: [reference] })
    const answer = again ? withTimeout(delivery, again.answerMs, NO_ANSWER) : delivery
    if (!(await whileConnected(client, answer, NO_LINE))) return
    tellScreen(peer, 'SCREEN_OFFER_SENT')
    flushScreenIce(peer)
  } catch (error) {
    if (!isCurrent()) return
    if (peer) {
      tellScreen(peer, 'SCREEN_NEGOTIATION_FAILED', true)
      dropLink(peer)
    }
    setConnectingNick(null)
    setWatchedScreen(null, null)
    log.warn('call', '[screen] watch failed', error)
    throw new Error('Не удалось подключить показ экрана – повторите попытку', { cause: error })
  }
}

/** The member shows his screen. */
export async function takeScreenAnswer(peer: ScreenPeer, jingle: Element): Promise<void> {
  if (peer.role !== 'recv' || peer.remoteSet) return
  const sdp = jingleAnswerToSdp(jingle, peer.localOfferSdp)
  await peer.webrtc.setRemoteDescription({ type: 'answer', sdp })
  if (!isCurrentLink(peer)) return
  setFields(peer, { remoteSet: true, jingleReady: true })
  tellScreen(peer, 'SCREEN_ANSWER_APPLIED')
  armDeadline(peer, false)
  await flushRemoteIce(peer)
  flushScreenIce(peer)
  if (isCurrentLink(peer)) setWatchedScreen(peer.nick, peer.webrtc.remoteStream)
}

export async function stopWatching(): Promise<void> {
  raiseWatchTurn()
  watching = null
  const told = endLinks(linksOf('recv'), 'success')
  const { room } = cabinScreenState()
  if (room) setWatchingScreen(room, false)
  setConnectingNick(null)
  setWatchedScreen(null, null)
  await told
}
