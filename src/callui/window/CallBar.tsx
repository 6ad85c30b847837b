import { CallPip } from '@/callui/bar/CallPip'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { StopSharing, VoiceButtons } from '@/callui/window/CallControls'

/** The call as a bar: it goes on while people do something else, perhaps before the other one's eyes. */
export function CallBar({ card, act }: { card: CallCardState; act: CallActions }) {
  const { title, stateText, name, warning, sharing } = card
  return (
    <CallPip title={title} state={sharing && !warning ? 'Виден ваш экран' : stateText} name={name} warning={warning}>
      <VoiceButtons small card={card} act={act} />
      {sharing && <StopSharing small act={act} />}
      <CallButton small icon="fullscreen" label="Развернуть звонок" onClick={act.restore} />
      <CallButton small icon="phone-down" label="Положить трубку" tone="drop" onClick={act.hangUp} />
    </CallPip>
  )
}
