import type { KeyboardEvent } from 'react'
import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import type { ChatFolder } from '@/core/chatprefs/chatPrefEntry'
import { Chip } from '@/look/controls/Chip'

interface FolderTabsProps {
  folders: readonly ChatFolder[]
  /** Id of the list that the folders narrow down. */
  controls: string
}

/** The user's folders, above the chats. Arrows move between them. */
export function FolderTabs({ folders, controls }: FolderTabsProps) {
  const chosen = useChatScreen((screen) => screen.folderId)
  const current = folders.some(({ id }) => id === chosen) ? chosen : null
  const tabs: { id: string | null; name: string }[] = [
    { id: null, name: 'Все' },
    ...folders.toSorted((a, b) => a.order - b.order),
  ]

  const move = (event: KeyboardEvent<HTMLElement>) => {
    const chips = [...event.currentTarget.querySelectorAll('button')]
    const at = tabs.findIndex(({ id }) => id === current)
    const to = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: tabs.length - 1 }[event.key]
    if (to === undefined) return
    event.preventDefault()
    chips.at(to % tabs.length)?.focus()
    chips.at(to % tabs.length)?.click()
  }

  return (
    <div className="folder-tabs" role="tablist" aria-label="Папки" onKeyDown={move}>
      {tabs.map(({ id, name }) => (
        <Chip
          key={id}
          role="tab"
          aria-selected={id === current}
          aria-controls={controls}
          tabIndex={id === current ? 0 : -1}
          onClick={() => patchChatScreen({ folderId: id })}
          onContextMenu={(event) => {
            event.preventDefault()
            if (id) patchChatScreen({ folderChipMenu: { id, x: event.clientX, y: event.clientY } })
          }}
        >
          <span title={name}>{name}</span>
        </Chip>
      ))}
    </div>
  )
}
