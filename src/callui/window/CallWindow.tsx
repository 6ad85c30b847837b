import { useLayoutEffect, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { displayCaptureSupported } from '@/calls/capture/captureSupport'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { callForm, type CallView, patchCallView, useCallView } from '@/callui/callView'
import { AudioOutputSlot } from '@/callui/pickers/AudioOutputPicker'
import { ScreenPicker } from '@/callui/pickers/ScreenPicker'
import { listDisplaySources } from '@/callui/pickers/shareLists'
import { callCabins } from '@/callui/ports'
import { useChatName } from '@/core/chatprefs/chatName'
import { useCallQualityAndLevels } from '@/callui/stage/useCallQualityAndLevels'
import { useProfileLevel } from '@/callui/useProfileLevel'
import { chatsBeside, leaveFocus, useMakeWay } from '@/callui/window/besideChats'
import { callActions, stepBack } from '@/callui/window/callActions'
import { CallBar } from '@/callui/window/CallBar'
import { CallCard, type CallVoices } from '@/callui/window/CallCard'
import { callCardOf, type CallCardState } from '@/callui/window/callCard'
import { CallPicture } from '@/callui/window/CallPicture'
import { startCallScreenShare } from '@/callui/window/shareScreen'
import { useCallViewer } from '@/callui/window/useCallViewer'
import { bareJid, localPart } from '@/core/jid'
import { detectPlatform, typesOnScreen } from '@/core/platform/detect'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { useSession } from '@/core/session/sessionStore'
import { fieldNear } from '@/core/window/writing'
import { currentFocus, type FocusOrigin, returnFocus } from '@/look/overlay/focusOrigin'
import { Overlay } from '@/look/overlay/Overlay'

export { followCall } from '@/callui/window/followCall'

interface CallWindowProps {
  /** Over a locked phone: whoever holds it doesn't get to see addresses. */
  locked?: boolean
}

/** The one screen of a one-to-one call: in full, as a bar, or nothing while there is none. */
export function CallWindow({ locked = false }: CallWindowProps) {
  const form = useCallView(callForm)
  return form !== 'none' && <CurrentCall bar={form === 'bar'} locked={locked} />
}

function CurrentCall({ bar, locked }: { bar: boolean; locked: boolean }) {
  const call = useCallView(useShallow((view) => view.call && { id: view.call.id, state: view.call.state }))
  const remote = useCallView((view) => view.remote?.stream)
  const local = useCallView((view) => view.local?.stream)
  const { quality, ...voices } = useCallQualityAndLevels(call, remote, !bar, local)
  const peer = useCallView((view) => view.call?.peerJid ?? '')
  const around = {
    quality,
    name: useChatName(peer),
    myName: useSession(({ jid }) => localPart(jid ?? '')),
    peerLevel: useProfileLevel(peer),
    myLevel: useProfileLevel(useSession(({ jid }) => bareJid(jid))),
    flipInRow: useMobileShell(),
    canShare: displayCaptureSupported(),
    canChangeShare: detectPlatform() !== 'android',
    canInvite: !locked && callCabins() !== null,
    canReport: !locked,
    canMinimize: !locked,
  }
  const card = useCallView(useShallow((view) => callCardOf(view as CallView & { call: CallSession }, around)))
  return bar ? <CallBar card={card} act={callActions} /> : <FullCall card={card} voices={voices} />
}

const FIELD = 'input, textarea, [contenteditable]'

/** So long after a call's last words an Enter may still be for them, and not for a half-written text. */
const LATE_MS = 500

/** Then one writes on in the open chat. The button that called would take the Enter for the next text, and call again. */
function writeOnAfterCall(origin: FocusOrigin): void {
  setTimeout(() => {
    const { activeElement: focused, body } = document
    if (focused !== body && focused !== origin.element) return
    const keepsPlace = origin.element?.matches(FIELD) || typesOnScreen()
    const field = keepsPlace ? undefined : (fieldNear(origin.element) ?? fieldNear(body))
    if (field) field.focus({ preventScroll: true })
    else returnFocus(origin)
  }, LATE_MS)
}

function FullCall({ card, voices }: { card: CallCardState; voices: CallVoices }) {
  const ref = useRef<HTMLDivElement>(null)
  const choosesScreen = useCallView((view) => view.pickerOpen)
  const viewer = useCallViewer()
  const over = card.state === 'ended'
  const spares = card.fullscreen ? undefined : chatsBeside()
  useMakeWay(() => {
    if (!over && !card.ringsHere && card.state !== 'failed') callActions.minimize()
  })
  const [origin] = useState(currentFocus)
  useLayoutEffect(() => {
    const focused = document.activeElement
    const isFree = focused === document.body
    // The pressed button went with its state, and a screen reader would begin at the top of the page.
    if (!over && isFree) ref.current?.focus({ preventScroll: true })
    if (!over || !(isFree || ref.current?.contains(focused))) return
    // One who was writing writes on at once. Else the button that calls would get the Enter that is for the last words.
    if (origin.element?.matches(FIELD)) (focused as HTMLElement).blur()
    else ref.current?.focus({ preventScroll: true })
  }, [over, card.state, origin])
  useLayoutEffect(() => {
    const veil = ref.current
    return () => {
      if (veil?.contains(document.activeElement)) writeOnAfterCall(origin)
    }
  }, [origin])
  return (
    <Overlay
      modal
      leaving={over}
      spares={spares}
      unasked={card.ringsHere || card.state === 'failed' || spares !== undefined}
      onDismiss={(by) => by === 'back' && stepBack()}
      firstFocus={(overlay) => overlay.querySelector<HTMLElement>('[role="dialog"]')}
    >
      <div
        ref={ref}
        className={`call-veil${over ? ' call-over' : spares ? ' call-beside' : ''}`}
        role="dialog"
        aria-modal={!over}
        data-farewell={over ? '' : undefined}
        aria-label={`${card.ringsHere ? card.title : 'Звонок'}, ${card.name}`}
        tabIndex={-1}
        onMouseDown={leaveFocus}
      >
        <CallCard
          card={card}
          act={callActions}
          voices={voices}
          picture={<CallPicture card={card} viewer={viewer} />}
          pictureActions={viewer}
          output={<AudioOutputSlot />}
        />
      </div>
      {choosesScreen && (
        <ScreenPicker
          loadSources={listDisplaySources}
          onStart={(choice) => void startCallScreenShare(choice)}
          onStop={card.sharing ? () => void callActions.stopSharing() : undefined}
          onClose={() => patchCallView({ pickerOpen: false })}
        />
      )}
    </Overlay>
  )
}
