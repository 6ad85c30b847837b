import { useState } from 'react'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { REACTION_EMOJIS, REACTION_LIFETIME_MS, sendReaction } from '@/domvara/signs/reactions'
import type { ShuttleReaction } from '@/domvara/state/records'

/** In the order of `REACTION_EMOJIS`. */
const REACTION_LABELS = ['Сердце', 'Смешно', 'Аплодисменты', 'Огонь', 'Ух ты', 'Грустно'] as const

export function ReactionBar() {
  const { report } = useView()
  return (
    <div className="household-reactions" role="group" aria-label="Реакции" data-each-press>
      {REACTION_EMOJIS.map((emoji, place) => (
        <button
          key={emoji}
          type="button"
          className="ui-icon-button"
          title={REACTION_LABELS[place]}
          aria-label={REACTION_LABELS[place]}
          onClick={() => report(sendReaction(emoji))}
        >
          <span className="household-emoji">{emoji}</span>
        </button>
      ))}
    </div>
  )
}

/** Keeps the column that it began in, though its place in the list changes when older ones go. */
function FloatingReaction({ reaction, place }: { reaction: ShuttleReaction; place: number }) {
  const [left] = useState(10 + ((37 * place) % 70))
  return (
    <span className="household-float" style={{ left: `${left}%`, animationDuration: `${REACTION_LIFETIME_MS}ms` }}>
      {reaction.emoji}
      <small>{reaction.name}</small>
    </span>
  )
}

/** Lets what people just felt rise over the channel. */
export function ReactionLayer() {
  const reactions = useShuttle((state) => state.reactions)
  if (reactions.length === 0) return null
  return (
    <div className="household-floats" aria-hidden="true">
      {reactions.map((reaction, place) => (
        <FloatingReaction key={reaction.id} reaction={reaction} place={place} />
      ))}
    </div>
  )
}
