import { callHasVideo } from '@/calls/devices/callVideo'
import { type CallSession, type CallState, hasBroken } from '@/calls/lifecycle/callSession'
import { type CallView, ringsHere } from '@/callui/callView'
import { type CallQuality, type CallScene, callSceneForState } from '@/callui/stage/callScene'

const STATE_LABELS: Record<CallState, string> = {
  proposing: 'Вызов…',
  ringing: 'Звонок…',
  connecting: 'Соединение…',
  active: 'На линии',
  failed: 'Ошибка',
  ended: 'Разговор окончен',
}
const callStateLabel = (state: CallState): string => STATE_LABELS[state] ?? state

const WAITS_OR_FAILED: readonly CallState[] = ['proposing', 'ringing', 'failed']

/** Everything that the card and the bar draw of a call: plain values, the same for the same picture. */
export interface CallCardState {
  id: string
  peer: string
  name: string
  state: CallState
  ringsHere: boolean
  scene: CallScene
  /** "Звонок · На линии". */
  title: string
  /** What of it changes: "На линии". */
  stateText: string
  /** What went wrong, or how it ended. */
  reason: string
  note: string
  /** A new device of the peer doesn't ring before the user has compared its fingerprint, which he can do now. */
  silentDevice: boolean
  /** The connection failed. */
  broken: boolean
  /** The connection is weak or lost. */
  warning: boolean
  /** The caller offers his camera. */
  offersVideo: boolean
  hasVideo: boolean
  remotePicture: boolean
  micOn: boolean
  camOn: boolean
  /** The own picture waits until the peer takes it. */
  cameraPending: boolean
  sharing: boolean
  facing: 'user' | 'environment'
  mirror: boolean
  /** Phones have it among the buttons. */
  flipInRow: boolean
  canShare: boolean
  /** The source can be changed while it is shown. */
  canChangeShare: boolean
  /** The talk can go on in a cabin, with more people. */
  canInvite: boolean
  /** What the connection went through, which names addresses. */
  canReport: boolean
  /** There are chats to go back to. */
  canMinimize: boolean
  /** The user's own, for the letter on his planet. */
  myName: string
  /** Profile levels, 1 to 25. */
  myLevel: number
  peerLevel: number
  code: string | null
  fanOpen: boolean
  reportOpen: boolean
  inviteOpen: boolean
  fullscreen: boolean
}

export const hasVideo = ({ call, camOn, sharing, remotePicture }: CallView): boolean =>
  callHasVideo({
    camOn,
    screenOn: sharing,
    peerVideo: call?.remoteVideo,
    remoteTracks: [{ readyState: 'live', muted: !remotePicture }],
  })

function stateOf({ state, answeredAt }: CallSession, scene: CallScene): string {
  if (state === 'ringing' && answeredAt) return 'Ответили, включают микрофон…'
  if (scene === 'ripple') return 'Восстанавливаем связь…'
  return scene === 'nebula' ? 'Связь слабая' : callStateLabel(state)
}

function stateLine(call: CallSession, scene: CallScene, video: boolean): string {
  const label = scene === 'nebula' ? `${STATE_LABELS.active} · связь слабая` : stateOf(call, scene)
  const kind = video ? 'Видеозвонок' : 'Звонок'
  return label.startsWith(kind) ? label : `${kind} · ${label}`
}

/** There was no talk: an everyday reason stands for itself, without a word of errors. */
function whyNoTalk(call: CallSession, everActive: boolean): string | undefined {
  if (call.state === 'ended' && !everActive) return call.error ?? 'Звонок завершён'
  return call.state === 'failed' && !hasBroken(call) ? call.error : undefined
}

/** What the card needs beside the call. */
interface CallSurroundings extends Pick<
  CallCardState,
  | 'name'
  | 'myName'
  | 'myLevel'
  | 'peerLevel'
  | 'flipInRow'
  | 'canShare'
  | 'canChangeShare'
  | 'canInvite'
  | 'canReport'
  | 'canMinimize'
> {
  quality: CallQuality
}

export function callCardOf(view: CallView & { call: CallSession }, around: CallSurroundings): CallCardState {
  const { quality, ...rest } = around
  const { call, everActive, micOn, camOn, sharing, remotePicture, facing, mirror, code } = view
  const { fanOpen, reportOpen, inviteOpen, fullscreen } = view
  const scene = callSceneForState({ ...call, everActive, quality })
  const video = hasVideo(view)
  const rings = ringsHere(view)
  const offersVideo = call.media.includes('video')
  const whyNot = whyNoTalk(call, everActive)
  const ringsFor = offersVideo ? 'Входящий видеозвонок' : 'Входящий звонок'
  return {
    ...rest,
    canInvite: rest.canInvite && call.state === 'active',
    id: call.id,
    peer: call.peerJid,
    state: call.state,
    ringsHere: rings,
    scene,
    title: whyNot ?? (rings ? ringsFor : stateLine(call, scene, video)),
    stateText: rings ? ringsFor : stateOf(call, scene),
    reason: rings || whyNot ? '' : (call.error ?? ''),
    note: call.note ?? '',
    silentDevice: call.silentDevice === true && rest.canMinimize && WAITS_OR_FAILED.includes(call.state),
    broken: hasBroken(call),
    warning: scene === 'nebula' || scene === 'ripple',
    offersVideo,
    hasVideo: video && call.state !== 'failed',
    remotePicture: remotePicture && call.remoteVideo !== false,
    micOn,
    camOn,
    cameraPending: camOn && call.videoPending === true,
    sharing,
    facing,
    mirror,
    code,
    fanOpen,
    reportOpen,
    inviteOpen,
    fullscreen,
  }
}
