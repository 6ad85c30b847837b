import { type MenuAnchor, patchChatScreen, showListForm } from '@/chat/chatScreenStore'
import { showLocalErrors } from '@/core/log/errorJournal'
import { useSettings } from '@/core/settings/settingsStore'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { useIsPlaceShown } from '@/media/map/useOwnSharerNames'

function openArchive() {
  showListForm(null)
  patchChatScreen({ archiveView: true })
}

const itemsFor = (isPlaceShown: boolean): ContextMenuItem[] => [
  { id: 'list-archive', label: 'Архив', icon: 'archive', onClick: openArchive },
  { id: 'list-search', label: 'Поиск контактов', icon: 'contact', onClick: () => showListForm('contact') },
  { id: 'list-create', label: 'Создать канал или чат', icon: 'plus', onClick: () => showListForm('room') },
  { id: 'list-map', label: isPlaceShown ? 'Карта · вас видно' : 'Карта', icon: 'globe', onClick: openDomvaraMap },
  { id: 'list-settings', label: 'Параметры', icon: 'settings', onClick: () => useSettings.getState().setOpen(true) },
  { id: 'list-errors', label: 'Журнал ошибок', icon: 'log', onClick: () => showLocalErrors('chats') },
]

/** The menu of the chat list as a whole. */
export function ChatListMenu({ at, opener }: { at: MenuAnchor; opener: Element | null }) {
  const items = itemsFor(useIsPlaceShown())
  return <ContextMenu {...at} items={items} opener={opener} onClose={() => patchChatScreen({ listMenu: null })} />
}
