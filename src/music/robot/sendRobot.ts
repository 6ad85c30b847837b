import { flushRemoteIce } from '@/cabinmedia/link/candidateQueue'
import type { RobotTarget } from '@/cabinmedia/ports'
import { SHARED_AUDIO_BITRATE } from '@/cabinmedia/screen/screenQuality'
import { ensureScreenServers, screenServers } from '@/cabinmedia/screen/screenServers'
import { noteTresicDiagnostic } from '@/cabins/tresicDiagnostics'
import { setTresicStatus } from '@/cabins/tresicStatus'
import { hasTurn } from '@/calls/ice/iceServers'
import { jingleAnswerToSdp } from '@/calls/sdp/jingleToSdp'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { setFields } from '@/core/setFields'
import { taskQueue } from '@/core/taskQueue'
import {
  armRobotDeadline,
  deliverRobot,
  dropRobot,
  endRobot,
  failSignaling,
  flushRobotIce,
  isCurrentRobot,
  noteRobot,
  openRobotPeer,
  type RetryKind,
  type RobotPeer,
  robotsOf,
} from '@/music/robot/robotPeer'
import { robotElement } from '@/music/robot/robotRef'
import { setSentSound } from '@/music/robot/robotPlayback'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'

const RETRY_AFTER_MS = 850
const MOST_ATTEMPTS = 2

interface Listener extends RobotTarget {
  attempts: number
  retryTimer?: ReturnType<typeof setTimeout>
}

/** What this device plays into the cabin. */
interface Source {
  room: string
  stream: MediaStream
  track: MediaStreamTrack
  sameConnection: SameConnection
  isCurrent: () => boolean
  listeners: Map<string, Listener>
  /** Nobody in voice can be reached; the journal has that already. */
  toldUnreachable: boolean
}

let source: Source | null = null

/** Brings the connections in line with who is to hear the sound. */
export function syncSending(
  room: string,
  stream: MediaStream,
  targets: readonly RobotTarget[],
  isCurrent: () => boolean,
  hasListeners: boolean,
): Promise<void> {
  const [track] = stream.getAudioTracks()
  if (room && track && track.readyState !== 'ended' && isCurrent()) {
    const mine = sourceOf(room, stream, track)
    mine.isCurrent = isCurrent
    const isUnreachable = hasListeners && targets.length === 0
    if (isUnreachable && !mine.toldUnreachable) noteTresicDiagnostic(room, 'TRESIC_TARGETS_UNAVAILABLE')
    mine.toldUnreachable = isUnreachable
    followTargets(mine, targets)
  }
  return Promise.resolve()
}

function sourceOf(room: string, stream: MediaStream, track: MediaStreamTrack): Source {
  if (source?.room === room && source.stream === stream && source.track === track && source.sameConnection())
    return source
  stopSending()
  const { sameConnection } = captureSession()
  const listeners = new Map<string, Listener>()
  source = { room, stream, track, sameConnection, isCurrent: sameConnection, listeners, toldUnreachable: false }
  setTresicStatus({ sending: true })
  setSentSound(stream)
  return source
}

function followTargets(from: Source, targets: readonly RobotTarget[]): void {
  const wanted = new Map(targets.map((target) => [target.occupantJid, target]))
  for (const [jid, { route }] of from.listeners) {
    const now = wanted.get(jid)
    // Whoever came back with another device never heard of the old connection's end, nor of the connection.
    if (now?.route !== route) dropListener(from, jid, now === undefined)
  }
  for (const [jid, target] of wanted) {
    if (from.listeners.has(jid)) continue
    const listener = { ...target, attempts: 0 }
    from.listeners.set(jid, listener)
    startOffer(from, listener)
  }
}

function dropListener(from: Source, jid: string, tell: boolean): void {
  clearTimeout(from.listeners.get(jid)?.retryTimer)
  from.listeners.delete(jid)
  for (const peer of robotsOf('send', jid)) {
    if (tell) endRobot(peer, 'success')
    else dropRobot(peer)
  }
}

export const forgetListener = (occupantJid: string): void => {
  if (source) dropListener(source, occupantJid, true)
}

export function stopSending(): void {
  const last = source
  if (!last) return
  source = null
  for (const jid of last.listeners.keys()) dropListener(last, jid, true)
  setTresicStatus({ sending: false })
  setSentSound(null)
}

function startOffer(from: Source, listener: Listener, viaRelay = false): void {
  const isWanted = () =>
    source === from &&
    from.listeners.get(listener.occupantJid) === listener &&
    from.track.readyState === 'live' &&
    from.sameConnection() &&
    from.isCurrent() &&
    listener.isCurrent()
  if (!isWanted()) return
  listener.attempts++
  const retry = (kind: RetryKind) => {
    if (!isWanted() || listener.attempts >= MOST_ATTEMPTS || listener.retryTimer !== undefined) return
    listener.retryTimer = setTimeout(() => {
      listener.retryTimer = undefined
      if (!isWanted()) return
      noteTresicDiagnostic(from.room, 'TRESIC_RETRY')
      startOffer(from, listener, kind === 'connectivity')
    }, RETRY_AFTER_MS)
  }
  void offer(from, listener, { isWanted, retry, viaRelay })
}

interface Attempt {
  isWanted: () => boolean
  retry: (kind: RetryKind) => void
  viaRelay: boolean
}

/** Never rejects. */
async function offer(from: Source, listener: Listener, { isWanted, retry, viaRelay }: Attempt): Promise<void> {
  const { room, stream, track } = from
  let peer: RobotPeer | undefined
  try {
    await ensureScreenServers()
    if (!isWanted()) return
    const onlyRelay = viaRelay && hasTurn(screenServers())
    const { nick, occupantJid } = listener
    const mine = { room, nick, occupantJid, sid: makeId('rb'), role: 'send', inOrder: taskQueue() } as const
    // A film lasts for hours: what broke later is another loss.
    const onConnected = () => void (listener.attempts = 0)
    peer = openRobotPeer({ ...mine, isWanted, retry, onConnected }, { onlyRelay, tune: capBitrate })
    if (onlyRelay) noteRobot(peer, 'TRESIC_RELAY_RETRY')

    peer.webrtc.pc.addTransceiver(track, { direction: 'sendonly', streams: [stream] })
    const { sdp } = await peer.webrtc.createOfferFromTransceivers()
    if (!isCurrentRobot(peer)) return
    setFields(peer, { localOfferSdp: sdp, own: sdpIceCredentials(sdp), toldSdp: sdp })
    await capBitrate(peer)
    armRobotDeadline(peer)
    if (!(await deliverRobot(peer, 'session-initiate', sdp, { first: [robotElement(room)] }))) return
    noteRobot(peer, 'TRESIC_OFFER_SENT')
    flushRobotIce(peer)
  } catch (error) {
    if (peer ? !isCurrentRobot(peer) : !isWanted()) return
    log.warn('call', peer ? '[robot] offer failed' : '[robot] create peer failed', error)
    if (!peer) {
      noteTresicDiagnostic(room, 'TRESIC_SIGNAL_FAILED')
      return retry('signaling')
    }
    failSignaling(peer)
    showToast('TREsic не донёс музыку до одного человека в каюте')
  }
}

async function capBitrate({ webrtc }: RobotPeer): Promise<void> {
  try {
    const sender = webrtc.pc.getSenders().find(({ track }) => track?.kind === 'audio')
    if (!sender) return
    const parameters = sender.getParameters()
    parameters.encodings = [{ ...parameters.encodings[0], maxBitrate: SHARED_AUDIO_BITRATE }]
    await sender.setParameters(parameters)
  } catch (error) {
    log.info('call', '[robot] bitrate', error)
  }
}

/** The listener takes the sound. */
export async function takeRobotAnswer(peer: RobotPeer, jingle: Element): Promise<void> {
  if (peer.role !== 'send' || peer.remoteSet) return
  try {
    const sdp = jingleAnswerToSdp(jingle, peer.localOfferSdp)
    await peer.webrtc.setRemoteDescription({ type: 'answer', sdp })
    if (!isCurrentRobot(peer)) return
    setFields(peer, { remoteSet: true, jingleReady: true })
    noteRobot(peer, 'TRESIC_ANSWER_APPLIED')
    await flushRemoteIce(peer)
    flushRobotIce(peer)
  } catch (error) {
    if (!isCurrentRobot(peer)) return
    log.warn('call', '[robot] answer failed', error)
    failSignaling(peer)
  }
}
