import type { DeskMessage } from '@/link/desk/deskMessage'
import type { DeskRole } from '@/link/desk/deskRole'
import type { LinkMonitor } from '@/link/desk/deskState'
import type { TrustedMode } from '@/link/frames/packetBodies'

export interface TrustedDeskContext {
  mode: TrustedMode
  /** On the host, from the grant: the only monitor to show, and until when. */
  sourceId?: string
  displayId?: string
  expiresAt?: number
  /** Whether grant, pair and permission still hold. */
  authorized: () => boolean
}

/** One session's way to the other device, from its start to its end. */
export interface DeskLink {
  readonly sid: string
  readonly role: DeskRole
  /** Only this side makes offers; the other one answers. */
  readonly offers: boolean
  readonly trusted?: TrustedDeskContext
  /** None while the servers are looked up. */
  connection?: RTCPeerConnection
  channel?: RTCDataChannel
  /** Host: carries the picture. It is agreed on with the first offer, so that a monitor only has to be put in. */
  screen?: RTCRtpSender
  /** Viewer: the other computer's picture. */
  picture?: MediaStream
  /** Host: the monitor being shown, and the picture of it. `size`: of the picture, when the bounds were read. */
  shown?: { bounds: LinkMonitor['bounds']; stream: MediaStream; id?: string; track?: MediaStreamTrack; size?: string }
  /** Host: the bounds are being read again, and input waits for that. */
  placing?: Promise<void>
  /** Host: when the viewer's control ended only because its monitor went. He takes it along to the next one. */
  lostControl?: number
  /** Host: what shows each monitor that the viewer asked for. The same again takes the place of its notice. */
  wishes?: Map<string, () => void>
  /** Host: the connection broke. What comes before this time was done while the picture stood still. */
  lateUntil?: number
  /** What to undo when the session ends, the latest first. */
  readonly undo: (() => void)[]
}

let current: DeskLink | undefined

export const currentDeskLink = (): DeskLink | undefined => current

export function setDeskLink(link: DeskLink | undefined): void {
  current = link
}

export const isTrusted = (): boolean => current?.trusted !== undefined

/** A grant binds the host; the viewer has nothing to guard. */
function holdsGrant({ role, trusted }: DeskLink): boolean {
  if (!trusted || role === 'watch') return true
  return trusted.authorized() && (trusted.expiresAt === undefined || Date.now() < trusted.expiresAt)
}

/** Whether the session is still there and still allowed. To be asked again after each wait. */
export const isDeskCurrent = (link: DeskLink): boolean => current === link && holdsGrant(link)

export const isChannelOpen = (link: DeskLink, channel = link.channel): boolean =>
  isDeskCurrent(link) && channel !== undefined && link.channel === channel && channel.readyState === 'open'

/** The session, if it may still act over its connection. */
export function usableDesk(): (DeskLink & { connection: RTCPeerConnection }) | undefined {
  return current?.connection && isDeskCurrent(current)
    ? (current as DeskLink & { connection: RTCPeerConnection })
    : undefined
}

/** Sends now or never: what can't leave is lost. */
export function sendDeskMessage(message: DeskMessage, link = current): void {
  if (link && isChannelOpen(link)) link.channel!.send(JSON.stringify(message))
}
