import { callController } from '@/calls/lifecycle/callController'
import { type CallEvent, type CallSession, hasBroken, isLiveCall } from '@/calls/lifecycle/callSession'
import { markCallPip } from '@/callui/bar/callPipDocks'
import {
  CALL_LINGER_MS,
  type CallView,
  callForm,
  newCallView,
  patchCallView,
  ringsHere,
  useCallView,
} from '@/callui/callView'
import { talkOnInCabin } from '@/callui/more/callToCabin'
import { offerWayBack } from '@/callui/more/wayBack'
import { callVerificationCode } from '@/callui/stage/verificationCode'
import { playVoice, stopVoice } from '@/callui/window/remoteVoice'
import { closeLeftRings, ring } from '@/callui/window/ringing'
import { showToast } from '@/core/notify/toast'

/* Brings what the controller tells into the view. No screen takes part: a call rings and sounds without one. */

let farewell: ReturnType<typeof setTimeout> | undefined

const CODE_AGAIN_MS = 250

/** The connection may be there a little before both of its ends are known. */
function readCode(id: string): void {
  const { call } = useCallView.getState()
  if (call?.id !== id || call.state !== 'active') return
  const ends = callController.dtlsFingerprints()
  if (ends) patchCallView({ code: callVerificationCode(ends.local, ends.remote) })
  else setTimeout(readCode, CODE_AGAIN_MS, id)
}

/** Whoever was silent in a call that became this one is silent here: nobody is heard by surprise. */
function firstView({ crossed }: CallSession, { micOn, silencesRooms }: CallView): CallView {
  return { ...newCallView(), minimized: callController.minimized, ...(crossed && { micOn, silencesRooms }) }
}

function onState(session: CallSession): void {
  const known = useCallView.getState()
  const isNew = session.id !== known.call?.id
  const before = isNew ? firstView(session, known) : known
  const { state } = session
  const lingering = state === 'ended' && !isNew && callForm(before) === 'card'
  clearTimeout(farewell)
  if (lingering) farewell = setTimeout(() => patchCallView({ lingering: false }), CALL_LINGER_MS)
  patchCallView({
    ...before,
    call: session,
    lingering,
    everActive: before.everActive || state === 'active',
    micOn: callController.streams.local ? callController.isMicOn() : before.micOn,
    camOn: callController.isCamOn(),
    sharing: callController.isScreenSharing(),
    reportOpen: before.reportOpen || (hasBroken(session) && before.call?.state !== 'failed'),
  })
  offerWayBack(session)
  if (state === 'active' && before.call?.state !== 'active') readCode(session.id)
  if (ringsHere(useCallView.getState())) {
    if (callController.minimized) callController.setMinimized(false)
    ring(session)
  } else ring(undefined)
  if (!isLiveCall(session)) {
    patchCallView({ pickerOpen: false, inviteOpen: false, fanOpen: false })
    stopVoice()
    void talkOnInCabin(session)
  }
}

function onEvent(event: CallEvent): void {
  if (event.type === 'state') onState(event.session)
  else if (event.type === 'ui') patchCallView({ minimized: event.minimized })
  else if (event.type === 'toast') showToast(event.message)
  else if (event.type === 'local-stream') onLocalStream(event.stream)
  else if (event.type === 'remote-stream') onRemoteStream(event.stream)
}

function onLocalStream(stream: MediaStream): void {
  const { local, micOn, facing: last } = useCallView.getState()
  if (!local && !micOn) callController.setMicOn(false) // switched off before it was open
  const told = stream.getVideoTracks()[0]?.getSettings().facingMode
  const facing = told === 'user' || told === 'environment' ? told : (callController.currentFacing() ?? 'user')
  // Whoever chose otherwise keeps that until the camera turns.
  patchCallView({ local: { stream }, facing, ...((!local || facing !== last) && { mirror: facing === 'user' }) })
}

let unwatch: (() => void) | undefined

/** The peer's camera comes and goes without another event. */
function onRemoteStream(stream: MediaStream): void {
  unwatch?.()
  const tracks = stream.getVideoTracks()
  const look = () =>
    patchCallView({ remotePicture: tracks.some(({ readyState, muted }) => readyState === 'live' && !muted) })
  const changes = ['mute', 'unmute', 'ended']
  for (const track of tracks) for (const change of changes) track.addEventListener(change, look)
  unwatch = () => {
    for (const track of tracks) for (const change of changes) track.removeEventListener(change, look)
  }
  patchCallView({ remote: { stream } })
  look()
  void playVoice(stream)
}

/** Once, when the window has come: the call may be ringing already. */
export function followCall(): void {
  useCallView.subscribe((view) => markCallPip('call', callForm(view) === 'bar'))
  document.addEventListener('fullscreenchange', () =>
    patchCallView({ fullscreen: document.fullscreenElement !== null }),
  )
  void closeLeftRings()
  callController.on(onEvent)
  const { current, streams } = callController
  if (current) onState(current)
  if (streams.local) onEvent({ type: 'local-stream', stream: streams.local })
  if (streams.remote) onRemoteStream(streams.remote)
}
