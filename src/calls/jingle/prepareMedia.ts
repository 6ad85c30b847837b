import { appConfig } from '@/core/config'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { discoverIceServers } from '@/calls/ice/discoverIceServers'
import { buildIceServers, hasTurn, iceServerUrls, mergeIceServers } from '@/calls/ice/iceServers'
import { sendLocalIce } from '@/calls/jingle/iceCandidates'
import { addressCounters } from '@/calls/jingle/negotiation'
import { type Call, callTimer, untilOver } from '@/calls/lifecycle/call'
import { hasVoice } from '@/calls/lifecycle/callVoice'
import { emit, endLocally, isGoing, setState } from '@/calls/lifecycle/currentCall'
import { type PeerMediaHooks, PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { endRecovery, onConnectionTrouble } from '@/calls/recovery/callRecovery'
import { watchMicrophone } from '@/calls/recovery/microphoneWatch'
import { watchNetwork } from '@/calls/recovery/networkWatch'
import { reportStats, startStatsHeartbeat } from '@/calls/recovery/statsHeartbeat'
import { callReport } from '@/calls/report/callReport'
import { startCallAudio } from '@/calls/sound/callRoute'
import { onScreenEnded } from '@/calls/video/ownVideo'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'

const OVER = 'Звонок завершён'
/** A goodbye that was sent says more than the closed connection, and may come after it. */
const GOODBYE_MS = 1000

/** Asks the server for its relays. Begins while the call still rings, so that nobody waits for it afterwards. */
export const askForServers = (call: Call): Promise<RTCIceServer[]> => {
  const client = getXmpp()
  return (call.servers ??= client ? discoverIceServers(client, getDomain() ?? appConfig.domain) : Promise.resolve([]))
}

function reportServers(servers: RTCIceServer[], discovered: number): void {
  const urls = servers.flatMap(iceServerUrls)
  callReport('info', `серверы связи (${servers.length}):`, urls)
  if (discovered === 0)
    callReport('warn', 'сервер не отдал TURN по XEP-0215 (нечего ретранслировать через мобильный интернет)')
  if (!hasTurn(servers))
    callReport('error', 'TURN отсутствует: соединение получится только в одной сети или при простом NAT')
}

const CANDIDATE_HINTS: Readonly<Record<string, string>> = {
  relay: ' (через TURN – соединится и через мобильный интернет)',
  srflx: ' (внешний адрес виден)',
}

function noteCandidate(call: Call, candidate: RTCIceCandidate): void {
  const { ownCandidateTypes } = call.negotiation
  const type = candidate.type ?? '?'
  const count = (ownCandidateTypes[type] = (ownCandidateTypes[type] ?? 0) + 1)
  if (count > 1) return
  callReport(type === 'relay' ? 'ok' : 'info', `найден адрес: ${type}${CANDIDATE_HINTS[type] ?? ' (только своя сеть)'}`)
}

function noteCandidateError({
  url,
  errorCode,
  errorText: text,
}: {
  url: string
  errorCode: number
  errorText: string
}) {
  if (errorCode === 701) return log.info('webrtc', '[call] ICE candidate error 701 (норма)')
  const code = errorCode ? ` (код ${errorCode}${text && `, ${text}`})` : ''
  log.warn('webrtc', '[call] ICE candidate error', { errorCode })
  callReport('error', `сервер связи отказал: ${url.split('?')[0] || 'сервер связи'}${code}`)
}

function onConnected(call: Call): void {
  const isFirst = !call.everConnected
  call.everConnected = true
  endRecovery(call)
  if (isFirst) {
    watchNetwork(call)
    startStatsHeartbeat(call)
  }
  // Also when it is active already: a way is found before the voice may pass, and until then the tone of waiting goes on.
  setState(call, { state: 'active', error: undefined })
}

/** Nothing can be encrypted any more while a page goes. */
function onPeerClosed(call: Call): void {
  callReport('info', 'собеседник закрыл соединение')
  callTimer(call, GOODBYE_MS, () => endLocally(call, 'ended'))
}

/** A closed tab would only fall silent, and the peer would wait for it. */
function closeWithPage(call: Call, media: PeerMediaSession): void {
  const onHide = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) media.close()
  }
  addEventListener('pagehide', onHide)
  untilOver(call, () => removeEventListener('pagehide', onHide))
}

const levelOf = (state: string) => {
  if (state === 'connected' || state === 'completed') return 'ok'
  return state === 'failed' ? 'error' : 'info'
}

function hooksFor(call: Call, isCurrent: () => boolean): PeerMediaHooks {
  return {
    onRemoteStream: (stream) => isCurrent() && emit({ type: 'remote-stream', stream }),
    onConnectionState(state) {
      if (!isCurrent()) return
      log.info('webrtc', '[call] connection', state)
      callReport(levelOf(state), `состояние соединения: ${state}`)
      if (state === 'connected') {
        call.lastWord = undefined // a way alone may be found before the caller has the answer
        onConnected(call)
      } else if (state === 'failed' || state === 'disconnected') {
        void reportStats(call, `перед разрывом (${state})`)
        onConnectionTrouble(
          call,
          `connection ${state}`,
          call.media?.pc.iceConnectionState === 'failed' ? 'failed' : state,
        )
      }
    },
    onIceConnectionState(state) {
      if (!isCurrent()) return
      log.info('webrtc', '[call] ICE', state)
      callReport(levelOf(state), `ICE: ${state}`)
      setState(call, { iceState: state })
      if (state === 'connected' || state === 'completed') {
        if (!call.everConnected) callReport('ok', 'разговор соединён', addressCounters(call.negotiation))
        onConnected(call)
      } else if (state === 'failed' || state === 'disconnected') {
        void reportStats(call, `перед разрывом (ICE ${state})`)
        onConnectionTrouble(call, `ice ${state}`, state)
      }
    },
    onPeerClosed: () => isCurrent() && onPeerClosed(call),
    onScreenEnded: () => isCurrent() && onScreenEnded(call),
    onMicrophoneChange: () => isCurrent() && setState(call, {}), // screens look again whether it is on
    onIceCandidateError: (error) => isCurrent() && noteCandidateError(error),
    onIceCandidate(candidate) {
      if (!isCurrent()) return
      noteCandidate(call, candidate)
      sendLocalIce(call, candidate)
    },
  }
}

/** Opens the microphone and the connection, once for each call. Rejects with a text for the user. */
export const prepareMedia = (call: Call): Promise<PeerMediaSession> => (call.preparing ??= openMedia(call))

async function openMedia(call: Call): Promise<PeerMediaSession> {
  if (!hasVoice(call)) throw new Error('Голосовая сессия завершена на этом устройстве')
  const discovered = await askForServers(call)
  if (!hasVoice(call)) throw new Error(OVER)
  const servers = mergeIceServers(discovered, buildIceServers())
  reportServers(servers, discovered.length)

  const isCurrent = () => call.media === media && isGoing(call) && !media.isClosed && hasVoice(call)
  const media = new PeerMediaSession(
    servers,
    hooksFor(call, () => isCurrent()),
  )
  call.media = media
  closeWithPage(call, media)
  const video = call.session.media.includes('video')
  let stream: MediaStream
  try {
    stream = await media.getLocalMedia(video)
  } catch (error) {
    // Who hung up before he answered the browser's question may be in another call by now.
    if (isGoing(call)) callReport('error', 'микрофон/камера недоступны:', errorText(error))
    throw error
  }
  if (!isCurrent()) {
    media.close()
    throw new Error(OVER)
  }
  const tracks = stream.getTracks().map(({ kind, label }) => `${kind}:${label || 'без имени'}`)
  callReport('ok', 'своё аудио/видео получено:', tracks)
  startCallAudio(video, 'call').catch((error: unknown) => log.warn('call', 'call audio routing failed', error))
  watchMicrophone(call)
  emit({ type: 'local-stream', stream })
  return media
}
