import { useLayoutEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { CallPip } from '@/callui/bar/CallPip'
import { CallButton } from '@/callui/CallButton'
import { callForm, type CallView, useCallView } from '@/callui/callView'
import { usePeerDisplayName } from '@/callui/peerName'
import { callActions, stepBack } from '@/callui/window/callActions'
import { CallCard } from '@/callui/window/CallCard'
import { callCardOf, type CallCardState } from '@/callui/window/callCard'
import { VoiceButtons } from '@/callui/window/CallControls'
import { Overlay } from '@/look/overlay/Overlay'

export { followCall } from '@/callui/window/followCall'

/** The one screen of a one-to-one call: in full, as a bar, or nothing while there is none. */
export function CallWindow() {
  const form = useCallView(callForm)
  return form !== 'none' && <CurrentCall bar={form === 'bar'} />
}

function CurrentCall({ bar }: { bar: boolean }) {
  const name = usePeerDisplayName(useCallView(({ call }) => call?.peerJid ?? ''))
  const card = useCallView(useShallow((view) => callCardOf(view as CallView & { call: CallSession }, name, 'good')))
  return bar ? <CallBar card={card} /> : <FullCall card={card} />
}

function FullCall({ card }: { card: CallCardState }) {
  const ref = useRef<HTMLDivElement>(null)
  const over = card.state === 'ended'
  useLayoutEffect(() => {
    const focused = document.activeElement
    // Then the overlay gives it back to where it was before the call.
    if (over && focused instanceof HTMLElement && ref.current?.contains(focused)) focused.blur()
  }, [over])
  return (
    <Overlay
      modal
      leaving={over}
      onDismiss={(by) => by === 'back' && stepBack()}
      firstFocus={(overlay) => overlay.querySelector<HTMLElement>('[role="dialog"]')}
    >
      <div
        ref={ref}
        className={`call-veil${over ? ' call-over' : ''}`}
        role="dialog"
        aria-modal={!over}
        aria-label={`${card.title}, ${card.name}`}
        tabIndex={-1}
      >
        <CallCard card={card} act={callActions} />
      </div>
    </Overlay>
  )
}

function CallBar({ card }: { card: CallCardState }) {
  return (
    <CallPip>
      <div className="call-pip-info">
        <i />
        <span role="status">{card.title}</span>
        <small title={card.name}>
          <bdi>{card.name}</bdi>
        </small>
      </div>
      <VoiceButtons small card={card} act={callActions} />
      <CallButton small icon="fullscreen" label="Развернуть звонок" onClick={callActions.restore} />
      <CallButton small icon="phone-down" label="Положить трубку" tone="drop" onClick={callActions.hangUp} />
    </CallPip>
  )
}
