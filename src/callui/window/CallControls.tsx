import type { ReactNode } from 'react'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'

interface CallControlsProps {
  card: CallCardState
  act: CallActions
  /** Chooses where the sound goes. */
  output?: ReactNode
}

/** The two that a bar has too. */
export function VoiceButtons({ card, act, small }: CallControlsProps & { small?: boolean }) {
  const { micOn, camOn, cameraPending, state } = card
  return (
    <>
      <CallButton
        icon="mic"
        label={micOn ? 'Выключить микрофон' : 'Включить микрофон'}
        off={!micOn}
        small={small}
        onClick={act.toggleMic}
      />
      {(state === 'active' || camOn) && (
        <CallButton
          icon="video"
          label={cameraPending ? 'Ждём собеседника – выключить камеру' : camOn ? 'Выключить камеру' : 'Включить камеру'}
          off={!camOn}
          pending={cameraPending}
          small={small}
          className="call-camera"
          onClick={() => void act.toggleCam()}
        />
      )}
    </>
  )
}

/** The lowest band of the card. What comes later takes a place that was free: nothing moves under a finger. */
export function CallControls({ card, act, output }: CallControlsProps) {
  if (card.state === 'ended') return <div className="call-controls" />
  return (
    <div className="call-controls" role="toolbar" aria-label="Управление звонком">
      {card.ringsHere ? (
        <Answer card={card} act={act} />
      ) : (
        <>
          <VoiceButtons card={card} act={act} />
          {card.state !== 'failed' && output}
          {card.state === 'failed' ? (
            <CallButton className="call-end" icon="close" label="Закрыть" onClick={act.close} />
          ) : (
            <CallButton
              className="call-end"
              icon="phone-down"
              label="Положить трубку"
              tone="drop"
              onClick={act.hangUp}
            />
          )}
        </>
      )}
    </div>
  )
}

/** Neither stands where the call will be hung up: an eager second press would end it. */
function Answer({ card: { offersVideo }, act }: CallControlsProps) {
  const answer = offersVideo ? 'Ответить с видео' : 'Ответить'
  return (
    <>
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
    </>
  )
}
