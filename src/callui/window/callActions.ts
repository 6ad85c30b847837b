import { callController } from '@/calls/lifecycle/callController'
import { callForm, newCallView, patchCallView, ringsHere, useCallView } from '@/callui/callView'
import { playVoice } from '@/callui/window/remoteVoice'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { writeOn } from '@/chat/text/chatEvents'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { useSettings } from '@/core/settings/settingsStore'
import { openNotifiedChat } from '@/xmpp/ports'

const view = useCallView.getState
const toggle = (panel: 'fanOpen' | 'reportOpen' | 'inviteOpen') => () => patchCallView({ [panel]: !view()[panel] })

/** A failed call stays until it is closed, and only then makes room. */
function closeFailed(): boolean {
  const { call } = view()
  const { current } = callController
  if (call?.state !== 'failed' || (current && current.id !== call.id)) return false
  if (current) void callController.hangup()
  patchCallView(newCallView())
  return true
}

const TAPPING_MS = 300
/** Presses for the camera while it was off, one quickly after the other. */
let cameraTaps = { count: 0, at: 0 }

/** Whoever taps until the camera comes on doesn't turn it off again with the tap that comes just then. */
function tapsOn(camOn: boolean): boolean {
  const at = performance.now()
  const goesOn = at - cameraTaps.at < TAPPING_MS
  if (camOn && goesOn && cameraTaps.count > 1) return true
  cameraTaps = { count: camOn ? 0 : goesOn ? cameraTaps.count + 1 : 1, at }
  return false
}

/** What the buttons of a call do. */
export const callActions = {
  answer: async (): Promise<void> => {
    await callController.acceptIncoming()
    const { remote } = view()
    if (remote) await playVoice(remote.stream)
  },
  decline: (): void => callController.rejectIncoming(),
  hangUp: (): void => void callController.hangup(),
  close: (): void => void closeFailed(),

  /** Whoever is silent here is silent in the cabin or group where he goes next: nobody is heard by surprise. */
  toggleMic: (): void => {
    const micOn = !view().micOn
    const { cabinMicMuted, patch } = useSettings.getState()
    if (!micOn || view().silencesRooms) patch({ cabinMicMuted: !micOn })
    patchCallView({ micOn, silencesRooms: !micOn && !cabinMicMuted })
    callController.setMicOn(micOn)
  },
  toggleCam: async (): Promise<void> => {
    const { camOn } = view()
    if (tapsOn(camOn)) return
    await callController.setCamOn(!camOn)
    patchCallView({ camOn: callController.isCamOn() })
  },
  flipCamera: async (): Promise<void> => {
    await callController
      .switchCamera()
      .catch((error: unknown) => showToast(userErrorText(error, 'Камера не перевернулась')))
  },
  /** The card fills the screen; where the system refuses, at least the window. */
  toggleFullscreen: (card: Element | null): void => {
    const { fullscreen } = view()
    const flip = () => patchCallView({ fullscreen: !fullscreen })
    if (fullscreen && !document.fullscreenElement) return flip()
    const ask = async () => (document.fullscreenElement ? document.exitFullscreen() : card?.requestFullscreen())
    ask().catch(flip) // a phone's browser may not even have it
  },
  toggleMirror: (): void => patchCallView({ mirror: !view().mirror }),

  chooseScreen: (): void => {
    const blocked = view().sharing ? null : callController.screenShareBlocked()
    if (blocked) showToast(blocked)
    else patchCallView({ pickerOpen: true })
  },
  stopSharing: async (): Promise<void> => {
    patchCallView({ pickerOpen: false })
    await callController.stopScreenShare()
    patchCallView({ sharing: callController.isScreenSharing() })
  },

  minimize: (): void => {
    patchCallView({ minimized: true, fanOpen: false })
    callController.setMinimized(true)
    writeOn() // or the focus goes back to the button that called, and the first space hangs up
  },
  /** Beside somebody's name it leads to his chat, whichever was open before. */
  toChat: (): void => {
    const { call } = view()
    callActions.minimize()
    if (call) openNotifiedChat(call.peerJid)
  },
  restore: (): void => {
    patchCallView({ minimized: false })
    callController.setMinimized(false)
  },
  /** The call waits in its bar; one that failed is over, and the next one rings there. */
  compareFingerprint: (): void => {
    const { call } = view()
    if (!call) return
    if (!closeFailed()) callActions.minimize()
    openOmemoDevices(call.peerJid)
  },
  toggleFan: toggle('fanOpen'),
  toggleReport: toggle('reportOpen'),
  toggleInvite: toggle('inviteOpen'),
}

export type CallActions = typeof callActions

/** A back step closes what was opened last; then the call shrinks. One that rings here stays. */
export function stepBack(): void {
  const { reportOpen, inviteOpen, fanOpen, lingering } = view()
  if (callForm(view()) !== 'card' || ringsHere(view()) || lingering) return
  if (reportOpen) patchCallView({ reportOpen: false, fanOpen: false })
  else if (inviteOpen) patchCallView({ inviteOpen: false })
  else if (fanOpen) patchCallView({ fanOpen: false })
  else if (!closeFailed()) callActions.minimize()
}
