import { SPEAKING_SAMPLE_MS } from '@/cabinmedia/mixer/speaking'
import { voiceMeter } from '@/cabinmedia/mixer/voiceMeter'
import { resetTresicStatus, setTresicStatus, TRESIC_SINK_NICK } from '@/cabins/tresicStatus'
import {
  isCurrentRobot,
  isHeld,
  isRobotConnected,
  type RobotPeer,
  robotsOf,
  watchRobotPeers,
} from '@/music/robot/robotPeer'

const SPEAKING_RMS = 0.02

/** What this device sends, and whose sound it plays. */
let sent: MediaStream | null = null
let playing: RobotPeer | null = null
let stopWatch = () => {}
let watched: MediaStream | null = null

const soundOf = (stream: MediaStream | null | undefined) =>
  stream?.getAudioTracks().find(({ readyState }) => readyState === 'live')

const playedStream = () => (soundOf(playing?.webrtc.remoteStream) ? playing!.webrtc.remoteStream : null)

/** Tells each change between silence and sound, from silence on. The answer ends it. */
function speakingDetector(stream: MediaStream, onSpeaking: (speaking: boolean) => void): () => void {
  const track = soundOf(stream)
  const meter = track && voiceMeter(track)
  if (!meter) return () => {}
  let speaking = false
  const timer = setInterval(() => {
    const now = meter.level() >= SPEAKING_RMS
    if (now !== speaking) onSpeaking((speaking = now))
  }, SPEAKING_SAMPLE_MS)
  return () => {
    clearInterval(timer)
    meter.close()
  }
}

function moveDetector(): void {
  const next = sent ?? playedStream()
  if (next === watched) return
  watched = next
  stopWatch()
  stopWatch = next ? speakingDetector(next, (speaking) => setTresicStatus({ speaking })) : () => {}
}

export function setSentSound(stream: MediaStream | null): void {
  sent = stream
  if (!stream && !playing) setTresicStatus({ speaking: false })
  moveDetector()
}

const canPlay = (peer: RobotPeer) =>
  peer.role === 'recv' && isCurrentRobot(peer) && isRobotConnected(peer) && Boolean(soundOf(peer.webrtc.remoteStream))

function play(peer: RobotPeer): void {
  playing = peer
  setTresicStatus({ hearing: true, speaking: false }, true)
  moveDetector()
}

/** The sound that came last is heard; when it ends, another one that still plays. */
watchRobotPeers((peer) => {
  if (isHeld(peer)) {
    if (peer !== playing && canPlay(peer)) play(peer)
  } else if (peer === playing) {
    const other = robotsOf('recv').find(canPlay)
    if (other) return play(other)
    playing = null
    setTresicStatus({ hearing: false, speaking: false })
    moveDetector()
    if (!sent) resetTresicStatus()
  }
})

export const isPlayed = (peer: RobotPeer): boolean => peer === playing

/** The sound among the voices of the cabin. */
export function tresicPlaybackForSink(): { nick: string; stream: MediaStream } | null {
  const stream = playedStream()
  return stream && { nick: TRESIC_SINK_NICK, stream }
}

export const danceStream = (): MediaStream | null => (soundOf(sent) ? sent : playedStream())

/** Where the track of the played sound comes in. */
export const danceReceiver = (stream: MediaStream, track: MediaStreamTrack): RTCRtpReceiver | undefined =>
  stream === playedStream() ? playing?.webrtc.pc.getReceivers().find((receiver) => receiver.track === track) : undefined
