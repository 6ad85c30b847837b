import type { ReactNode } from 'react'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { flipLabel } from '@/callui/window/CallFunctions'
import { CLEAR_OF_TOASTS } from '@/look/overlay/toastPlace'

/** The buttons of a call in full. */
export const CALL_TOOLBAR = {
  role: 'toolbar',
  'aria-label': 'Управление звонком',
  'data-farewell': '',
  [CLEAR_OF_TOASTS]: '',
}

interface CallControlsProps {
  card: CallCardState
  act: CallActions
  /** Chooses where the sound goes. */
  output?: ReactNode
}

/** The two that a bar has too. */
export function VoiceButtons({ card, act, small }: CallControlsProps & { small?: boolean }) {
  const { micOn, camOn, cameraPending, state } = card
  const camera = cameraPending ? 'Ждём собеседника – выключить камеру' : camOn ? 'Выключить камеру' : 'Включить камеру'
  return (
    <>
      <CallButton
        icon="mic"
        label={micOn ? 'Выключить микрофон' : 'Включить микрофон'}
        off={!micOn}
        small={small}
        className="call-mic"
        onClick={act.toggleMic}
      />
      {(state === 'active' || camOn || small) && (
        <CallButton
          icon="video"
          label={camera}
          off={!camOn}
          pending={cameraPending}
          small={small}
          disabled={state !== 'active' && !camOn} // it keeps its place in a bar, or it would come under the next press
          className="call-camera"
          onClick={() => void act.toggleCam()}
        />
      )}
    </>
  )
}

export const StopSharing = ({ act, small }: { act: CallActions; small?: boolean }) => (
  <CallButton
    icon="screen-stop"
    label="Остановить показ экрана"
    small={small}
    className="call-screen-stop"
    data-farewell // the camera comes there
    onClick={() => void act.stopSharing()}
  />
)

/** The own picture: another camera, the screen. */
function PictureButtons({ card, act }: CallControlsProps) {
  const { state, sharing, canShare, canChangeShare, camOn, flipInRow } = card
  return (
    <>
      {state === 'active' && canShare && (
        <CallButton
          icon="screen-share"
          label={sharing ? 'Сменить экран' : 'Показать экран'}
          pressed={sharing}
          disabled={sharing && !canChangeShare}
          className="call-screen"
          onClick={act.chooseScreen}
        />
      )}
      {sharing && <StopSharing act={act} />}
      {camOn && flipInRow && (
        <CallButton
          icon="camera-flip"
          label={flipLabel(card)}
          className="call-flip"
          onClick={() => void act.flipCamera()}
        />
      )}
    </>
  )
}

/** The lowest band of the card. Each button has a place of its own: nothing moves under a finger. */
export function CallControls({ card, act, output }: CallControlsProps) {
  const { state, ringsHere } = card
  if (state === 'ended') return <div className="call-controls" />
  if (ringsHere) return <Decision card={card} act={act} />
  return (
    <div {...CALL_TOOLBAR} className="call-controls">
      {state === 'failed' ? (
        <CallButton className="call-end" icon="close" label="Закрыть" onClick={act.close} />
      ) : (
        <>
          <VoiceButtons card={card} act={act} />
          {output && <div className="call-output">{output}</div>}
          <PictureButtons card={card} act={act} />
          <CallButton className="call-end" icon="phone-down" label="Положить трубку" tone="drop" onClick={act.hangUp} />
        </>
      )}
    </div>
  )
}

/** Neither stands where the call will be hung up: an eager second press would end it. */
function Decision({ card: { offersVideo }, act }: CallControlsProps) {
  const answer = offersVideo ? 'Ответить с видео' : 'Ответить'
  return (
    <div {...CALL_TOOLBAR} className="call-controls call-controls-decision">
      <div className="call-decision">
        <CallButton icon="phone-down" label="Отклонить" tone="drop" onClick={act.decline} />
        <span aria-hidden>Отклонить</span>
      </div>
      <div className="call-decision">
        <CallButton
          icon={offersVideo ? 'video' : 'phone-in'}
          label={answer}
          tone="answer"
          onClick={() => void act.answer()}
        />
        <span aria-hidden>{answer}</span>
      </div>
    </div>
  )
}
