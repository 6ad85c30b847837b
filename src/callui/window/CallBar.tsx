import { CallPip } from '@/callui/bar/CallPip'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { StopSharing, VoiceButtons } from '@/callui/window/CallControls'

/** What the other one sees counts more than that he is there: the screen while it is shown, else the camera. */
function barState({ state, stateText, warning, sharing, camOn, cameraPending }: CallCardState): string {
  if (warning) return stateText
  if (sharing) return 'Виден ваш экран'
  return camOn && !cameraPending && state === 'active' ? 'Вас видно' : stateText
}

/** The call as a bar: it goes on while people do something else, perhaps before the other one's eyes. */
export function CallBar({ card, act }: { card: CallCardState; act: CallActions }) {
  const { title, name, warning, sharing } = card
  return (
    <CallPip title={title} state={barState(card)} name={name} warning={warning}>
      <VoiceButtons small card={card} act={act} />
      {sharing && <StopSharing small act={act} />}
      <CallButton small icon="fullscreen" label="Развернуть звонок" onClick={act.restore} />
      <CallButton small icon="phone-down" label="Положить трубку" tone="drop" onClick={act.hangUp} />
    </CallPip>
  )
}
