import type { DeskLink } from '@/link/desk/deskLink'
import { currentDeskLink, isDeskCurrent } from '@/link/desk/deskLink'
import { patchDeskState } from '@/link/desk/deskState'

export type DeskSignalAction = 'offer' | 'answer' | 'ice'

type Send = (action: DeskSignalAction, body: string) => boolean

/** More candidates than this come from no honest device. */
const MAX_QUEUED = 64
const STABLE_WITHIN_MS = 5000
const SEND_AGAIN_MS = 3000

let send: Send = () => false

/** Who carries this side's signals; false: not sent. */
export function setDeskSignalSender(sender: Send): void {
  send = sender
}

/** The signals of one session. */
interface Signals {
  /** Of the other side, until its description is known. */
  queued: RTCIceCandidateInit[]
  described: boolean
  flushing: boolean
  /** Own candidates that were found before the description they belong to has left. */
  held?: string[]
}

const signals = new WeakMap<DeskLink, Signals>()

function signalsOf(link: DeskLink): Signals {
  let known = signals.get(link)
  if (!known) signals.set(link, (known = { queued: [], described: false, flushing: false }))
  return known
}

export function sendDeskCandidate(link: DeskLink, candidate: RTCIceCandidate): void {
  const { held } = signalsOf(link)
  const body = JSON.stringify(candidate)
  if (held) held.push(body)
  else send('ice', body)
}

/** A candidate that overtook its description would be thrown away over there. */
async function sendDescription(link: DeskLink, options?: RTCOfferOptions): Promise<boolean> {
  const connection = link.connection!
  const own = signalsOf(link)
  const held = (own.held = [] as string[])
  try {
    const action = options ? 'offer' : 'answer'
    const description = options ? await connection.createOffer(options) : await connection.createAnswer()
    if (!isDeskCurrent(link)) return false
    await connection.setLocalDescription(description)
    return isDeskCurrent(link) && send(action, connection.localDescription!.sdp)
  } finally {
    if (own.held === held) {
      own.held = undefined
      if (isDeskCurrent(link)) for (const body of held) send('ice', body)
    }
  }
}

/** Offers what there is to send: for the first time, or for another way to the other side. */
export async function renegotiateDesk(link: DeskLink, iceRestart = false): Promise<void> {
  const { connection } = link
  if (!connection || !link.offers || !isDeskCurrent(link)) return
  if (iceRestart && connection.signalingState === 'have-local-offer')
    await connection.setLocalDescription({ type: 'rollback' })
  const isStable = await isStableSoon(connection)
  if (!isDeskCurrent(link) || (isStable && (await sendDescription(link, { iceRestart })))) return
  if (iceRestart || !isDeskCurrent(link)) return // the next try comes by itself
  // The connection to the server is down, and the session waits for it.
  if (isStable) await connection.setLocalDescription({ type: 'rollback' })
  setTimeout(() => void renegotiateDesk(link).catch(() => {}), SEND_AGAIN_MS) // the connection was closed
}

function isStableSoon(connection: RTCPeerConnection): Promise<boolean> {
  if (connection.signalingState === 'stable') return Promise.resolve(true)
  return new Promise((resolve) => {
    const look = () => {
      if (connection.signalingState === 'stable') finish()
    }
    const finish = () => {
      clearTimeout(timer)
      connection.removeEventListener('signalingstatechange', look)
      resolve(connection.signalingState === 'stable')
    }
    const timer = setTimeout(finish, STABLE_WITHIN_MS)
    connection.addEventListener('signalingstatechange', look)
  })
}

const SIGNALS = {
  async offer(link: DeskLink, connection: RTCPeerConnection, sdp: string) {
    if (link.offers || connection.signalingState !== 'stable') return
    await connection.setRemoteDescription({ type: 'offer', sdp })
    if (!isDeskCurrent(link)) return
    signalsOf(link).described = true
    await flushCandidates(link, connection)
    if (!isDeskCurrent(link)) return
    const voices = connection.getTransceivers().filter(({ receiver }) => receiver.track.kind === 'audio')
    for (const voice of voices) voice.direction = link.trusted ? 'inactive' : 'sendrecv'
    if (voices.length > 0 && !link.trusted) patchDeskState({ voiceReady: true })
    await sendDescription(link)
  },
  async answer(link: DeskLink, connection: RTCPeerConnection, sdp: string) {
    if (!link.offers) return
    await connection.setRemoteDescription({ type: 'answer', sdp })
    signalsOf(link).described = true
    await flushCandidates(link, connection)
  },
  async ice(link: DeskLink, connection: RTCPeerConnection, body: string) {
    const candidate = JSON.parse(body) as RTCIceCandidateInit
    const { queued, described } = signalsOf(link)
    if (queued.length < MAX_QUEUED) queued.push(candidate)
    if (described) await flushCandidates(link, connection)
  },
}

async function flushCandidates(link: DeskLink, connection: RTCPeerConnection): Promise<void> {
  const own = signalsOf(link)
  if (own.flushing) return
  own.flushing = true
  try {
    while (own.queued.length > 0 && isDeskCurrent(link))
      await connection.addIceCandidate(own.queued.shift()).catch(() => {}) // one bad address is no reason to lose the rest
  } finally {
    own.flushing = false
  }
}

/** Applies a packet of the other side. Never rejects: a bad one leaves the connection as it was. */
export async function applyDeskSignal(packet: { action: DeskSignalAction; sid: string; body: string }): Promise<void> {
  const link = currentDeskLink()
  if (!link?.connection || packet.sid !== link.sid || !isDeskCurrent(link)) return
  await SIGNALS[packet.action](link, link.connection, packet.body).catch(() => {})
}

/** Looks for another way to the other side; false when that isn't up to this side, or failed. */
export async function restartDeskIce(): Promise<boolean> {
  const link = currentDeskLink()
  if (!link?.connection || !link.offers) return false
  try {
    link.connection.restartIce()
    await renegotiateDesk(link, true)
    return isDeskCurrent(link)
  } catch {
    return false
  }
}
