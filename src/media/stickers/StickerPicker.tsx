import type { RefObject } from 'react'
import { observableStore } from '@/core/observableStore'
import { IconButton } from '@/look/controls/IconButton'
import { Popover } from '@/look/controls/Popover'
import { Tabs } from '@/look/controls/Tabs'
import { PICKER_EMOJIS } from '@/media/stickers/pickerEmojis'
import { StickerPacks } from '@/media/stickers/StickerPacks'
import type { StickerEntry } from '@/media/stickers/stickerStore'
import './stickers.css'

const TABS = [
  { id: 'emoji', label: 'Смайлы' },
  { id: 'stickers', label: 'Стикеры' },
] as const

interface StickerPickerProps {
  /** The button that opened it. */
  anchor: RefObject<HTMLElement | null>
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
            <div className="emoji-grid">
              {PICKER_EMOJIS.map((emoji) => (
                <button key={emoji} type="button" onClick={() => onEmoji(emoji)}>
                  {emoji}
                </button>
              ))}
            </div>
          ) : (
            <StickerPacks
              onSticker={(sticker, image) => {
                onSticker(sticker, image)
                onClose()
              }}
            />
          )}
        </Tabs>
        <IconButton icon="close" size={16} label="Закрыть" onClick={onClose} />
      </div>
    </Popover>
  )
}
