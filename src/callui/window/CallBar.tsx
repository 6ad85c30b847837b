import { CallPip } from '@/callui/bar/CallPip'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { VoiceButtons } from '@/callui/window/CallControls'

/** The call as a bar: it goes on while people do something else. */
export function CallBar({ card, act }: { card: CallCardState; act: CallActions }) {
  return (
    <CallPip title={card.title} state={card.stateText} name={card.name} warning={card.warning}>
      <VoiceButtons small card={card} act={act} />
      <CallButton small icon="fullscreen" label="Развернуть звонок" onClick={act.restore} />
      <CallButton small icon="phone-down" label="Положить трубку" tone="drop" onClick={act.hangUp} />
    </CallPip>
  )
}
