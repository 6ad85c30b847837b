import { type MenuAnchor, openChatSearch, patchChatScreen } from '@/chat/chatScreenStore'
import { chatContextMenuItems, only } from '@/chat/menus/chatMenuItems'
import { chatName } from '@/core/chatprefs/chatName'
import { refreshMembers } from '@/chat/open/GroupMembersPanel'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { sameBareJid } from '@/core/jid'
import { showLocalErrors } from '@/core/log/errorJournal'
import { isMobileShell } from '@/core/platform/detect'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'

function showMembers(room: string): void {
  patchChatScreen({ membersOpen: true })
  refreshMembers(room)
}

/** On a phone the menu also holds what the header has no room for. */
function headerItems(jid: string, anchor: MenuAnchor): ContextMenuItem[] {
  const { jid: account, contacts } = useSession.getState()
  const mobile = isMobileShell()
  return [
    { id: 'hm-errors', label: 'Журнал ошибок', icon: 'log', onClick: () => showLocalErrors('chats') },
    ...only(mobile && !sameBareJid(jid, account), {
      id: 'hm-omemo',
      label: 'Настройки шифрования',
      icon: 'lock',
      onClick: openEncryptionSettings,
    }),
    ...only(mobile, { id: 'hm-search', label: 'Поиск в чате', icon: 'search', onClick: openChatSearch }),
    ...only(mobile && isRoom(findContact(contacts, jid)), {
      id: 'hm-members',
      label: 'Участники',
      icon: 'members',
      onClick: () => showMembers(jid),
    }),
    ...chatContextMenuItems(jid, anchor),
  ]
}

interface ChatHeaderMenuProps {
  /** The open chat. */
  peer: string
  at: MenuAnchor
  opener: Element | null
}

/** The open chat's "Ещё" menu. */
export const ChatHeaderMenu = ({ peer, at, opener }: ChatHeaderMenuProps) => (
  <ContextMenu
    {...at}
    title={chatName(peer)}
    items={headerItems(peer, at)}
    opener={opener}
    onClose={() => patchChatScreen({ headerMenu: null })}
  />
)
