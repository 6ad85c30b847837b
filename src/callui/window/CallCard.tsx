import { type ReactNode, useCallback } from 'react'
import { CallButton } from '@/callui/CallButton'
import { CallInvitePanel } from '@/callui/more/CallInvitePanel'
import { pressable } from '@/callui/press'
import { CallCipherBadge } from '@/callui/stage/CallCipherBadge'
import { CallStage } from '@/callui/stage/CallStage'
import { CompanionStage } from '@/callui/stage/CompanionStage'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { CallControls } from '@/callui/window/CallControls'
import { CallFunctions, hasFunctions, type PictureActions } from '@/callui/window/CallFunctions'
import { CallReportPanel } from '@/callui/window/CallReportPanel'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { CLEAR_OF_TOASTS, useToastsAside } from '@/look/overlay/toastPlace'
import './call.css'

/** How loud the peer and the user are now, from 0 to 1. Always the same functions. */
export interface CallVoices {
  readLevel: () => number
  readMyLevel: () => number
}

interface CallCardProps {
  card: CallCardState
  act: CallActions
  voices: CallVoices
  /** The peer's picture, with what belongs to it. */
  picture?: ReactNode
  pictureActions?: PictureActions
  /** Chooses where the sound goes. */
  output?: ReactNode
}

/** A call in full: who it is and how it stands, its stage, and the buttons. The three keep their places. */
export function CallCard({ card, act, voices, picture, pictureActions, output }: CallCardProps) {
  const { id, peer, hasVideo, fullscreen, state, fanOpen, reportOpen, inviteOpen, canInvite, canReport, code } = card
  const over = state === 'ended'
  const fan = fanOpen && !over && <CallFunctions card={card} act={act} picture={pictureActions} />
  const form = `${hasVideo ? ' call-card-wide' : ''}${fullscreen ? ' call-card-full' : ''}`
  return (
    <div className="call-frame">
      <section className={`call-card${form}`}>
        <CallHead card={card} act={act} voices={voices} />
        <div className="call-stage">
          {hasVideo ? picture : <VoiceStage card={card} act={act} voices={voices} />}
          {fan}
          {!hasVideo && state === 'active' && <CallCipherBadge code={code} />}
          {inviteOpen && canInvite && (
            <div className="call-panel">
              <CallInvitePanel callId={id} peer={peer} onClose={act.toggleInvite} />
            </div>
          )}
          {reportOpen && canReport && !over && (
            <div className="call-panel">
              <CallReportPanel onClose={act.toggleReport} />
            </div>
          )}
        </div>
        <CallControls card={card} act={act} output={output} />
      </section>
    </div>
  )
}

function CallHead({ card, act, voices }: CallCardProps) {
  const {
    name,
    peer,
    title,
    reason,
    note,
    silentDevice,
    broken,
    warning,
    state,
    ringsHere,
    hasVideo,
    code,
    canInvite,
    inviteOpen,
    canMinimize,
  } = card
  const tone = broken ? ' call-line-failed' : warning ? ' call-line-warning' : ''
  const over = state === 'ended' || state === 'failed'
  return (
    <header className="call-head" {...{ [CLEAR_OF_TOASTS]: '' }}>
      {hasVideo ? (
        <Scene small card={card} act={act} voices={voices} />
      ) : (
        <ProfileAvatar name={name} jid={peer} size={56} />
      )}
      <div className="call-who">
        <h2 className="ui-cut" title={name}>
          <bdi>{name}</bdi>
        </h2>
        <p className={`call-line${tone}`} role="status">
          {title}
          {reason && ` – ${reason}`}
        </p>
        {note ? (
          <Note>
            <p role="status">{note}</p>
          </Note>
        ) : (
          silentDevice && (
            <Note>
              <p role="status">Не все устройства собеседника зазвонят, пока вы не сверите их отпечатки</p>
              <Button small icon="lock" onClick={act.compareFingerprint}>
                Сверить отпечаток
              </Button>
            </Note>
          )
        )}
        {hasVideo && state === 'active' && <CallCipherBadge code={code} />}
      </div>
      {canInvite && (
        <CallButton small icon="contact" label="Добавить участника" pressed={inviteOpen} onClick={act.toggleInvite} />
      )}
      {!over && !ringsHere && canMinimize && (
        <CallButton small icon="chat" label="В чат – звонок продолжается" onClick={act.toChat} />
      )}
    </header>
  )
}

/** Says what the call waits for. A toast may have come before it, and gives way. */
function Note({ children }: { children: ReactNode }) {
  useToastsAside()
  return (
    <div className="call-note" {...{ [CLEAR_OF_TOASTS]: '' }}>
      {children}
    </div>
  )
}

const fanLabel = ({ fanOpen }: CallCardState) => (fanOpen ? 'Скрыть функции звонка' : 'Функции звонка')

function Scene({ card, act, voices, small }: CallCardProps & { small?: boolean }) {
  const { scene, name, fanOpen, state, ringsHere } = card
  return (
    <CallStage
      {...voices}
      scene={scene}
      small={small}
      peerLabel={name}
      label={fanLabel(card)}
      expanded={fanOpen}
      onTap={state !== 'ended' && hasFunctions(card) ? act.toggleFan : undefined}
      skipped={ringsHere}
    />
  )
}

/** Two planets while both talk, and moving dust in every other state. */
function VoiceStage({ card, act, voices }: CallCardProps) {
  const { readLevel, readMyLevel } = voices
  const readLevels = useCallback(() => ({ me: readMyLevel(), peer: readLevel() }), [readLevel, readMyLevel])
  if (card.scene !== 'saturn') return <Scene card={card} act={act} voices={voices} />
  const { micOn, myName, myLevel, peerLevel, name, fanOpen } = card
  const people = [
    { id: 'me', name: 'Вы', letter: myName, level: myLevel, muted: !micOn },
    { id: 'peer', name, level: peerLevel },
  ]
  return (
    <div className="call-people" {...(hasFunctions(card) && pressable(fanLabel(card), fanOpen, act.toggleFan))}>
      <CompanionStage people={people} readLevels={readLevels} />
    </div>
  )
}
