import type { ReactNode } from 'react'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'
import { CallControls } from '@/callui/window/CallControls'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import './call.css'

interface CallCardProps {
  card: CallCardState
  act: CallActions
  /** Chooses where the sound goes. */
  output?: ReactNode
}

/** A call in full: who it is and how it stands, its stage, and the buttons. The three keep their places. */
export function CallCard({ card, act, output }: CallCardProps) {
  return (
    <section className={`call-card${card.hasVideo ? ' call-card-wide' : ''}`}>
      <CallHead card={card} act={act} />
      <div className="call-stage">
        <ProfileAvatar name={card.name} jid={card.peer} size={132} />
      </div>
      <CallControls card={card} act={act} output={output} />
    </section>
  )
}

function CallHead({ card, act }: CallCardProps) {
  const { name, title, reason, note, warning, state, ringsHere } = card
  const tone = state === 'failed' ? ' call-line-failed' : warning ? ' call-line-warning' : ''
  const over = state === 'ended' || state === 'failed'
  return (
    <header className="call-head">
      <div className="call-who">
        <h2 title={name}>
          <bdi>{name}</bdi>
        </h2>
        <p className={`call-line${tone}`} role="status">
          {title}
          {reason && ` – ${reason}`}
        </p>
        {note && (
          <p className="call-note" role="status">
            {note}
          </p>
        )}
      </div>
      {!over && !ringsHere && (
        <CallButton small icon="chat" label="В чат – звонок продолжается" onClick={act.minimize} />
      )}
    </header>
  )
}
