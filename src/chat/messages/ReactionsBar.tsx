import type { MouseEvent } from 'react'
import { reactorNames } from '@/chat/messages/reactors'
import type { MessageRowProps, Point } from '@/chat/messages/rowContract'
import { useNames } from '@/core/chatprefs/chatName'
import { sameBareJid } from '@/core/jid'
import { IconButton } from '@/look/controls/IconButton'
import { QUICK_EMOJIS } from '@/xmpp/sending/emojiTables'
import './reactions.css'

/** Where the full picker opens for a button that asks for it. */
function pointBelow(button: Element): Point {
  const { left, bottom } = button.getBoundingClientRect()
  return { x: left, y: bottom + 6 }
}

interface QuickReactionsProps {
  onPick: (emoji: string) => void
  onMore: (at: Point) => void
}

/** A row of the usual emoji, and a button for all others. */
export function QuickReactions({ onPick, onMore }: QuickReactionsProps) {
  return (
    <>
      {QUICK_EMOJIS.map((emoji) => (
        <button key={emoji} type="button" className="reaction-choice" title={emoji} onClick={() => onPick(emoji)}>
          {emoji}
        </button>
      ))}
      <IconButton icon="arrow-down" label="Ещё реакции" onClick={(event) => onMore(pointBelow(event.currentTarget))} />
    </>
  )
}

/** With its gap, in px. */
const QUICK_PICKER_HEIGHT = 60

/**
 * Above its message: below lies the text that one reads, and presses, next. On the message it would take the second tap
 * of two, so without room above it goes below.
 */
function keepOffNext(picker: HTMLElement | null): void {
  const row = picker?.parentElement?.getBoundingClientRect()
  const view = picker?.closest('.msgs-area')?.getBoundingClientRect()
  if (picker && row && view && row.top - view.top >= Math.min(QUICK_PICKER_HEIGHT, view.bottom - row.bottom))
    picker.dataset.above = ''
}

type BarProps = Pick<MessageRowProps, 'chat' | 'message'>

function Reactions({ chat: { peer, account, actions }, message }: BarProps) {
  const reactions = Object.entries(message.reactions ?? {}).filter(([, people]) => people.length > 0)
  const names = useNames(() =>
    reactions.map(([, people]) => reactorNames(peer, account, people, message)).join('\n'),
  ).split('\n')
  return reactions.map(([emoji, people], at) => (
    <button
      key={emoji}
      type="button"
      className="reaction"
      title={names[at]}
      aria-pressed={people.some((jid) => sameBareJid(jid, account))}
      onClick={({ detail, currentTarget }) => {
        const goes = people.every((jid) => sameBareJid(jid, account))
        if (goes && detail === 0) currentTarget.closest<HTMLElement>('.msg')?.focus() // pressed by keyboard
        actions.react(message, emoji)
      }}
    >
      {emoji} <span>{people.length}</span>
    </button>
  ))
}

/** The reactions to a message and, while it is open, the quick picker. */
export function ReactionsBar({ chat, message, reacting }: BarProps & Pick<MessageRowProps, 'reacting'>) {
  const { actions } = chat
  const hasReactions = Object.values(message.reactions ?? {}).some((people) => people.length > 0)
  const keepInside = (event: MouseEvent) => event.stopPropagation()
  return (
    <>
      {hasReactions && (
        <div className="reactions" onClick={keepInside}>
          <Reactions chat={chat} message={message} />
        </div>
      )}
      {reacting && (
        <div ref={keepOffNext} className="quick-reactions">
          <div role="group" aria-label="Быстрые реакции" onClick={keepInside}>
            <QuickReactions
              onPick={(emoji) => actions.react(message, emoji)}
              onMore={(at) => actions.openReactionPicker(message, at)}
            />
          </div>
        </div>
      )}
    </>
  )
}
