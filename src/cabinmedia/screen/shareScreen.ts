import { flushRemoteIce, noteOwnDescription } from '@/cabinmedia/link/candidateQueue'
import { endSession } from '@/cabinmedia/link/sendJingle'
import { openCabin } from '@/cabinmedia/ports'
import { fitQuality, shared } from '@/cabinmedia/screen/fitQuality'
import { armDeadline, openScreenLink } from '@/cabinmedia/screen/openScreenLink'
import {
  announceScreen,
  deliverScreen,
  endLink,
  endLinks,
  flushScreenIce,
  isCurrentLink,
  linksOf,
  publishViewers,
  type ScreenPeer,
  screenPeers,
  tellScreen,
} from '@/cabinmedia/screen/screenPeer'
import { normalizeScreenShareOptions, type ScreenShareOptions } from '@/cabinmedia/screen/screenQuality'
import { ensureScreenServers } from '@/cabinmedia/screen/screenServers'
import { cabinScreenState, setCabinScreenRoom, setScreenSharing } from '@/cabinmedia/state/cabinMediaState'
import { onLongSleep } from '@/cabinmedia/state/longSleep'
import { stopStreamTracks } from '@/calls/capture/captureTracks'
import { startDisplayCapture } from '@/calls/capture/displayCapture'
import { jingleToSdp } from '@/calls/sdp/jingleToSdp'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { contactOf } from '@/core/session/contactOf'
import { setFields } from '@/core/setFields'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'

let starting: Promise<void> | null = null
let captureTurn = 0
/** Who is being let in, by his address in the room. */
const sendIntents = new Map<string, { sid: string }>()

/** Whatever is being captured isn't wanted any more. */
export function retireCapture(): void {
  captureTurn++
  starting = null
  sendIntents.clear()
}

async function capture(options: ScreenShareOptions, isCurrent: () => boolean): Promise<MediaStream> {
  const { resolution, frameRate = 30, contentHint, audio, ...source } = options
  const height = resolution === 'source' ? undefined : resolution === '720p' ? 720 : 1080
  const hint = contentHint === 'detail' ? 'detail' : 'motion'
  const request = { ...source, frameRate, contentHint: hint, audio: audio === true, ...(height && { height }) } as const
  const stream = await startDisplayCapture(request, isCurrent)
  const [picture] = stream.getVideoTracks()
  const sound = audio ? stream.getAudioTracks()[0] : undefined
  if (!picture) {
    stopStreamTracks(stream)
    throw new Error('Экран не выбран')
  }
  await sound
    ?.applyConstraints({ channelCount: 2 })
    .catch((error: unknown) => log.info('call', '[screen] stereo', error))
  const kept = new MediaStream(sound ? [picture, sound] : [picture])
  for (const track of stream.getTracks()) if (!kept.getTracks().includes(track)) track.stop()
  return kept
}

/** Shows a screen to the open cabin: whoever wants to see it asks. Rejects with what the capture has against it. */
export function startSharing(room: string, options: ScreenShareOptions): Promise<void> {
  if (starting) return starting
  const turn = ++captureTurn
  const { sameAccount } = captureSession()
  const cabin = bareJid(room)
  const isCurrent = () => captureTurn === turn && sameAccount() && openCabin.room() === cabin
  if (!isCurrent()) return Promise.resolve()
  const start = share(cabin, options, isCurrent)
    .catch((error: unknown) => {
      if (isCurrent()) throw error
    })
    .finally(() => {
      if (starting === start) starting = null
    })
  starting = start
  return start
}

async function share(room: string, options: ScreenShareOptions, isCurrent: () => boolean): Promise<void> {
  const stream = await capture(options, isCurrent)
  if (isCurrent()) await stopSharing(false)
  if (!isCurrent()) return stopStreamTracks(stream)
  setFields(shared, { stream, wish: normalizeScreenShareOptions(options) })
  const [picture] = stream.getVideoTracks()
  const [sound] = stream.getAudioTracks()
  const whenOver = (track: MediaStreamTrack | undefined, text?: string) =>
    track?.addEventListener('ended', () => {
      if (shared.stream !== stream) return
      void stopSharing()
      if (text) showToast(text)
    })
  if (options.contentHint) picture!.contentHint = options.contentHint
  whenOver(picture)
  setCabinScreenRoom(room)
  const heard = sound?.readyState === 'live' ? 'on' : 'unavailable'
  const mode = options.audio ? heard : 'off'
  if (mode === 'on') whenOver(sound, 'Звук демонстрации прервался – показ остановлен. Запустите его заново.')
  setScreenSharing(true, mode)
  endAfterSleep(stream)
  await announceScreen(room)
  if (mode === 'unavailable' && isCurrent() && shared.stream === stream)
    showToast('Устройство не передало звук демонстрации')
}

/** Without voice too: nobody who comes back after a night expects to be seen. */
function endAfterSleep(stream: MediaStream): void {
  const isShown = () => shared.stream === stream
  onLongSleep(isShown, () => {
    void stopSharing()
    showToast('Устройство спало больше пяти минут – показ экрана остановлен')
  })
}

/** `retire`: a capture that is still opening is given up too. */
export async function stopSharing(retire = true): Promise<void> {
  if (retire) retireCapture()
  sendIntents.clear()
  const { stream } = shared
  shared.stream = null
  setScreenSharing(false)
  stopStreamTracks(stream)
  await endLinks(linksOf('send'), 'success')
  const { room, watchingNick } = cabinScreenState()
  const cabin = openCabin.room()
  if (room && room === cabin) await announceScreen(room)
  publishViewers()
  if (!watchingNick) setCabinScreenRoom(cabin)
}

/** The others' places for picture and sound get ours, and those that we have nothing for stay empty. */
async function attachLocal({ webrtc }: ScreenPeer, stream: MediaStream): Promise<void> {
  for (const transceiver of webrtc.pc.getTransceivers()) {
    const track = stream.getTracks().find(({ kind }) => kind === transceiver.receiver.track.kind)
    transceiver.direction = track ? 'sendonly' : 'inactive'
    if (track) await transceiver.sender.replaceTrack(track)
  }
}

/** True for the end of a request that is still being let in. */
export const isPendingViewer = (from: string, sid: string): boolean => sendIntents.get(from)?.sid === sid
export const forgetViewer = (from: string): void => void sendIntents.delete(from)

/** A member asks to see the screen. Never rejects. */
export async function acceptWatch(
  from: string,
  sid: string,
  jingle: Element,
  wanted: { room: string; sharer: string },
): Promise<void> {
  const nick = jidResource(from)
  const room = bareJid(wanted.room)
  const { stream } = shared
  const ownNick = contactOf(room)?.mucNick
  const fits = nick !== '' && bareJid(from) === room && openCabin.room() === room && wanted.sharer === ownNick
  if (!stream || !cabinScreenState().sharing || !fits) return endSession(from, sid, 'decline')
  if (screenPeers.has(sid)) return
  const intent = { sid }
  sendIntents.set(from, intent)
  const { sameConnection } = captureSession()
  const isWanted = () =>
    sendIntents.get(from) === intent && shared.stream === stream && openCabin.room() === room && sameConnection()
  let peer: ScreenPeer | undefined
  const isOn = () => isWanted() && peer !== undefined && isCurrentLink(peer)
  try {
    const old = linksOf('send').filter(({ occupantJid }) => occupantJid === from)
    await endLinks(old, 'success')
    if (isWanted()) await ensureScreenServers()
    if (!isWanted()) return
    peer = openScreenLink(nick, from, sid, 'send')
    tellScreen(peer, 'SCREEN_OFFER_RECEIVED')
    await peer.webrtc.setRemoteDescription({ type: 'offer', sdp: jingleToSdp(jingle, 'offer', 'initiator') })
    if (!isOn()) return
    peer.remoteSet = true
    await attachLocal(peer, stream)
    await flushRemoteIce(peer)
    const { sdp } = await peer.webrtc.createAnswer()
    if (!isOn()) return
    noteOwnDescription(peer, sdp)
    if (!(await deliverScreen(peer, 'session-accept', sdp, { initiator: jingle.attrs.initiator || from }))) return
    tellScreen(peer, 'SCREEN_ANSWER_SENT')
    armDeadline(peer, false)
    flushScreenIce(peer)
    await fitQuality()
  } catch (error) {
    if (!isWanted()) return
    log.warn('call', '[screen] accept failed', error)
    if (peer) {
      tellScreen(peer, 'SCREEN_NEGOTIATION_FAILED', true)
      void endLink(peer, 'failed-application')
    }
    showToast('Не удалось показать экран этому зрителю')
  }
}
