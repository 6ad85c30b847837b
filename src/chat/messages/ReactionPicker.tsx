import type { KeyboardEvent } from 'react'
import type { Point } from '@/chat/messages/rowContract'
import { keepInWindow, WINDOW_MARGIN } from '@/look/menu/placement'
import { Overlay } from '@/look/overlay/Overlay'
import { EMOJI_PICKER_GROUPS } from '@/xmpp/sending/emojiTables'

/** Where the picker stands, and how large it may get. */
export function reactionPickerBox({ x, y }: Point, window: { width: number; height: number }) {
  const width = Math.min(340, window.width - 2 * WINDOW_MARGIN)
  const maxHeight = Math.min(380, window.height * 0.6)
  return { ...keepInWindow(x, y, { width, height: maxHeight }, window), width, maxHeight }
}

/** The arrows move over the emoji as they stand: along a line, or to the nearest one in the next. */
function walkEmojis({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): HTMLElement | undefined {
  const all = [...currentTarget.querySelectorAll('button')]
  const at = all.findIndex((button) => button === target)
  const ahead = key === 'ArrowRight' || key === 'ArrowDown' ? all.slice(at + 1) : all.slice(0, at).toReversed()
  if (key === 'ArrowRight' || key === 'ArrowLeft') return ahead[0]
  const { offsetTop, offsetLeft } = target as HTMLElement
  const line = ahead.find((button) => button.offsetTop !== offsetTop)?.offsetTop
  const distance = (button: HTMLElement) => Math.abs(button.offsetLeft - offsetLeft)
  return ahead.filter((button) => button.offsetTop === line).toSorted((a, b) => distance(a) - distance(b))[0]
}

interface ReactionPickerProps extends Point {
  onPick: (emoji: string) => void
  onClose: () => void
}

/** All emoji to react with. */
export function ReactionPicker({ x, y, onPick, onClose }: ReactionPickerProps) {
  const pick = (emoji: string) => {
    onPick(emoji)
    onClose()
  }
  return (
    <Overlay onDismiss={onClose} firstFocus={(overlay) => overlay.querySelector('button')}>
      <div
        className="ui-popover reaction-picker"
        role="dialog"
        aria-label="Выбрать реакцию"
        style={reactionPickerBox({ x, y }, { width: innerWidth, height: innerHeight })}
        onKeyDown={(event) => {
          if (!event.key.startsWith('Arrow')) return
          event.preventDefault()
          walkEmojis(event)?.focus()
        }}
      >
        {EMOJI_PICKER_GROUPS.map(({ title, emojis }) => (
          <section key={title} aria-label={title}>
            <h3>{title}</h3>
            {emojis.map((emoji) => (
              <button key={emoji} type="button" className="reaction-choice" title={emoji} onClick={() => pick(emoji)}>
                {emoji}
              </button>
            ))}
          </section>
        ))}
      </div>
    </Overlay>
  )
}
