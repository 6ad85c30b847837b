import { disarmShell, setLinkControl } from '@/link/desk/control'
import { stopClipboardSync } from '@/link/desk/clipboardSync'
import {
  currentDeskLink,
  type DeskLink,
  isChannelOpen,
  isDeskCurrent,
  sendDeskMessage,
  setDeskLink,
  type TrustedDeskContext,
} from '@/link/desk/deskLink'
import { parseDeskMessage, isScreenSourceId } from '@/link/desk/deskMessage'
import { deskRoleFor } from '@/link/desk/deskRole'
import { getDeskState, type LinkMonitor, patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { showDeskPicture } from '@/link/desk/deskVideo'
import { releaseHeldInput } from '@/link/desk/heldInput'
import { linkIceServers } from '@/link/desk/iceServers'
import { publishMonitors } from '@/link/desk/monitors'
import { dropIncomingFiles } from '@/link/desk/receiveFile'
import { shareLinkMonitor } from '@/link/desk/showMonitor'
import { renegotiateDesk, sendDeskCandidate } from '@/link/desk/signalling'
import { handleDeskMessage } from '@/link/desk/takeDeskMessage'
import { playPeerVoice } from '@/link/desk/voice'
import { ownLinkKind } from '@/link/frames/packet'

const SLOW_MS = 12_000
const CONNECTION_LOST = 'Связь оборвалась. Восстанавливаем.'
const NEEDS_TURN = 'Если вы не в одной сети, нужен тот же TURN, что у звонков.'

/** What a session gives its remote desktop. */
export interface DeskStartRequest {
  /** Signals of another session are ignored. */
  sid: string
  peerKind: string
  /** This side sent the request. */
  caller: boolean
  /** Host: shows its first monitor and switches control on by itself. */
  auto: boolean
  trusted?: TrustedDeskContext
}

type LinkHook = (event: 'down' | 'up') => void
let tellSession: LinkHook = () => {}

/** Who hears that the connection is lost and that it is back. */
export function setDeskLinkHook(hook: LinkHook): void {
  tellSession = hook
}

export const hasDeskTransport = (): boolean => currentDeskLink()?.connection !== undefined

/** Whether a transport runs in which this side makes the offers. */
export const isDeskOfferer = (): boolean => hasDeskTransport() && currentDeskLink()!.offers

/** A grant must name what may be seen. */
const lacksGrant = (link: DeskLink): boolean => {
  const { role, trusted } = link
  if (!trusted || role === 'watch') return false
  return role === 'files' || !isScreenSourceId(trusted.sourceId) || !trusted.displayId || !isDeskCurrent(link)
}

/** Starts the one transport of the program, in the place of any earlier one. Never rejects. */
export async function startDeskTransport({ sid, peerKind, caller, auto, trusted }: DeskStartRequest): Promise<void> {
  stopDeskTransport()
  const role = deskRoleFor(ownLinkKind(), peerKind, caller)
  const offers = role === 'host' || (role === 'files' && caller)
  const link: DeskLink = { sid, role, offers, trusted, undo: [] }
  setDeskLink(link)
  resetDeskState({ role, ...(trusted && { trusted: trusted.mode }), note: 'Открываю канал.' })
  if (lacksGrant(link)) return patchDeskState({ note: 'Доверенный доступ для этого сеанса недоступен.' })
  const monitors = role === 'host' ? publishMonitors(link) : undefined
  if (typeof RTCPeerConnection === 'undefined') return patchDeskState({ note: 'Этот экран канал Link не открывает.' })

  const iceServers = await linkIceServers()
  if (!isDeskCurrent(link)) return
  // One way for everything: each candidate costs an encrypted message.
  const connection = new RTCPeerConnection({ iceServers, bundlePolicy: 'max-bundle' })
  link.connection = connection
  const session: Session = {
    link,
    connection,
    auto: role === 'host' && (auto || Boolean(trusted)),
    wasConnected: false,
  }
  listen(session)
  const slow = setTimeout(() => {
    if (currentDeskLink() === link && !getDeskState().open)
      patchDeskState({ note: `Канал Link не открылся. ${NEEDS_TURN}` })
  }, SLOW_MS)
  link.undo.push(() => clearTimeout(slow))
  if (!offers) return
  try {
    if (!trusted) {
      connection.addTransceiver('audio', { direction: 'sendrecv' })
      patchDeskState({ voiceReady: true })
    }
    bindChannel(session, connection.createDataChannel('desk'))
    if (monitors) {
      link.screen = connection.addTransceiver('video', { direction: 'sendonly' }).sender
      if (session.auto) session.opening = showFirst(link, monitors)
    }
    await renegotiateDesk(link)
  } catch {
    if (currentDeskLink() === link) patchDeskState({ note: 'Канал Link не открылся.' })
  }
}

/** Ends whatever runs, and leaves nothing pressed, captured or heard behind. */
export function stopDeskTransport(): void {
  const link = currentDeskLink()
  setDeskLink(undefined)
  stopClipboardSync()
  disarmShell()
  if (link) dropIncomingFiles(link)
  for (const undo of link?.undo.reverse() ?? []) undo()
  link?.channel?.close()
  link?.connection?.close()
  resetDeskState()
  showDeskPicture(null)
}

interface Session {
  link: DeskLink
  connection: RTCPeerConnection
  /** Shows a monitor and switches control on by itself. */
  auto: boolean
  /** The monitor opens while the connection comes about. */
  opening?: Promise<void>
  wasConnected: boolean
}

async function showFirst(link: DeskLink, monitors: Promise<LinkMonitor[]>): Promise<void> {
  const [first] = await monitors
  if (first && isDeskCurrent(link) && !link.shown) await shareLinkMonitor(first.id)
}

/** The first time is no news: the session hears only of a connection that came back. */
function markConnected(session: Session): void {
  if (session.wasConnected) {
    const { note, micOn } = getDeskState()
    if (note === CONNECTION_LOST) patchDeskState({ note: 'Связь вернулась.' })
    // Any word will do: from it on the host counts what is late, so that the next press isn't.
    if (session.link.role === 'watch') sendDeskMessage({ t: 'voice', on: micOn }, session.link)
    tellSession('up')
  }
  session.wasConnected = true
}

function listen(session: Session): void {
  const { link, connection } = session
  connection.onicecandidate = ({ candidate }) => {
    if (candidate && isDeskCurrent(link)) sendDeskCandidate(link, candidate)
  }
  connection.ontrack = ({ track, streams: [stream = new MediaStream([track])] }) => {
    const isWelcome = track.kind === 'audio' ? !link.trusted : !link.trusted || link.role === 'watch'
    if (!isDeskCurrent(link) || !isWelcome) track.stop()
    else if (track.kind === 'audio') playPeerVoice(link, stream)
    else if (link.role !== 'host') showDeskPicture((link.picture = stream))
  }
  connection.ondatachannel = ({ channel }) => {
    if (!link.offers && isDeskCurrent(link)) bindChannel(session, channel)
    else channel.close()
  }
  connection.onconnectionstatechange = () => {
    if (!isDeskCurrent(link)) return
    const { connectionState } = connection
    if (connectionState === 'connected') return markConnected(session)
    if (connectionState !== 'failed' && connectionState !== 'disconnected') return
    releaseHeldInput()
    if (!session.wasConnected) return patchDeskState({ note: `Канал Link оборвался. ${NEEDS_TURN}` })
    link.lateUntil = Infinity
    patchDeskState({ note: CONNECTION_LOST })
    tellSession('down')
  }
}

function bindChannel(session: Session, channel: RTCDataChannel): void {
  const { link } = session
  const before = link.channel
  link.channel = channel
  if (before) {
    stopClipboardSync()
    dropIncomingFiles(link)
    before.close()
  }
  channel.onopen = () => void open(session, channel)
  channel.onclose = () => {
    if (currentDeskLink() !== link || link.channel !== channel) return
    stopClipboardSync()
    releaseHeldInput()
    patchDeskState({ open: false, peerArmed: false })
  }
  channel.onmessage = ({ data }: MessageEvent<unknown>) => {
    if (!isChannelOpen(link, channel)) return
    const message = parseDeskMessage(data)
    if (message) void handleDeskMessage(message, link)
  }
}

async function open(session: Session, channel: RTCDataChannel): Promise<void> {
  const { link } = session
  if (!isChannelOpen(link, channel)) return
  markConnected(session)
  patchDeskState({ open: true, ...(!link.shown && { note: noteWhenOpen(link) }) })
  if (link.role !== 'host') return
  const [first] = await publishMonitors(link)
  if (!isChannelOpen(link, channel)) return
  tellWhatIsShown(link)
  if (!session.auto) return
  session.auto = false
  if (!first) return patchDeskState({ note: 'Монитор не нашёлся. Управление не включено.' })
  await session.opening
  if (!isDeskCurrent(link)) return
  const problem = link.shown ? null : await shareLinkMonitor(first.id)
  const note = problem ?? (link.trusted?.mode === 'view' ? null : await setLinkControl(true, link))
  if (note && isDeskCurrent(link)) patchDeskState({ note })
}

function noteWhenOpen({ role, trusted }: DeskLink): string {
  if (trusted) return 'Доверенный сеанс открыт.'
  return role === 'host' ? 'Выберите монитор. Пока не выберете, собеседник экран не видит.' : 'Канал открыт.'
}

/** The owner may have chosen a monitor before anybody could be told. */
function tellWhatIsShown(link: DeskLink): void {
  const { sharing, watching, armed } = getDeskState()
  if (sharing) sendDeskMessage({ t: 'watching', id: watching }, link)
  if (armed) sendDeskMessage({ t: 'arm', on: true }, link)
}
