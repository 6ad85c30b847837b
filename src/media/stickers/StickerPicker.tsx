/*
 * A popover with one tab of emoji and one of sticker packs. An emoji press only calls onEmoji and
 * leaves the popover open, while a chosen sticker is passed on and then closes it. The selected
 * tab is kept in a store at module level, so it survives the closing of the picker.
 */
import type { RefObject } from 'react'
import { observableStore } from '@/core/observableStore'
import { reportLocalError } from '@/core/log/errorJournal'
import { IconButton } from '@/look/controls/IconButton'
import { Late } from '@/look/controls/Late'
import { Popover } from '@/look/controls/Popover'
import { Tabs } from '@/look/controls/Tabs'
import { PICKER_EMOJIS } from '@/media/stickers/pickerEmojis'
import type { StickerEntry } from '@/media/stickers/stickerStore'
import './stickers.css'

/**
 * The literal ids also form the type of the tab store. Any id other than emoji shows the packs.
 */
const TABS = [
  { id: 'emoji', label: 'Смайлы' },
  { id: 'stickers', label: 'Стикеры' },
] as const

/**
 * The packs' code is fetched when the stickers tab first needs it. Defined outside the component,
 * the loader stays the same function between renders.
 */
const loadPacks = async () => (await import('@/media/stickers/StickerPacks')).StickerPacks

interface StickerPickerProps {
  /** The button that opened it. */
  anchor: RefObject<HTMLElement | null>
  /**
   * Passed to the popover and the close button, and also called after a sticker is chosen.
   */
  onClose: () => void
  onEmoji: (emoji: string) => void
  onSticker: (sticker: StickerEntry, image: Blob) => void
}

/** Whoever sends stickers finds them open the next time. */
const useTab = observableStore<(typeof TABS)[number]['id']>(() => 'emoji')

/** Emoji for the text, several at a time, and stickers, which go at once. */
export function StickerPicker({ anchor, onClose, onEmoji, onSticker }: StickerPickerProps) {
  const tab = useTab()
  return (
    <Popover anchor={anchor} label="Смайлы и стикеры" onClose={onClose}>
      <div className="sticker-picker">
        <Tabs label="Смайлы и стикеры" tabs={TABS} value={tab} onChange={(id) => useTab.setState(id, true)}>
          {tab === 'emoji' ? (
            <div className="emoji-grid" data-each-press>
              {PICKER_EMOJIS.map((emoji) => (
                <button key={emoji} type="button" onClick={() => onEmoji(emoji)}>
                  {emoji}
                </button>
              ))}
            </div>
          ) : (
            <Late
              load={loadPacks}
              props={{
                onSticker(sticker, image) {
                  // This calls the picker's own prop, not the method around it, as a shorthand
                  // method's name isn't in scope in its body.
                  onSticker(sticker, image)
                  onClose()
                },
              }}
              onFailure={() => reportLocalError('chats', 'screen')}
            />
          )}
        </Tabs>
        <IconButton icon="close" size={16} label="Закрыть" onClick={onClose} />
      </div>
    </Popover>
  )
}
