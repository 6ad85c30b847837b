import { type MenuAnchor, patchChatScreen, showListForm } from '@/chat/chatScreenStore'
import { showLocalErrors } from '@/core/log/errorJournal'
import { useSettings } from '@/core/settings/settingsStore'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'
import { openDomvaraMap } from '@/media/map/peopleMap'

function openArchive() {
  showListForm(null)
  patchChatScreen({ archiveView: true })
}

const ITEMS: ContextMenuItem[] = [
  { id: 'list-archive', label: 'Архив', icon: 'archive', onClick: openArchive },
  { id: 'list-search', label: 'Поиск контактов', icon: 'contact', onClick: () => showListForm('contact') },
  { id: 'list-create', label: 'Создать канал или чат', icon: 'plus', onClick: () => showListForm('room') },
  { id: 'list-map', label: 'Карта', icon: 'globe', onClick: openDomvaraMap },
  { id: 'list-settings', label: 'Параметры', icon: 'settings', onClick: () => useSettings.getState().setOpen(true) },
  { id: 'list-errors', label: 'Журнал ошибок', icon: 'log', onClick: () => showLocalErrors('chats') },
]

/** The menu of the chat list as a whole. */
export const ChatListMenu = ({ at, opener }: { at: MenuAnchor; opener: Element | null }) => (
  <ContextMenu {...at} items={ITEMS} opener={opener} onClose={() => patchChatScreen({ listMenu: null })} />
)
