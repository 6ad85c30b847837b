import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { chatContextMenuItems } from '@/chat/menus/chatMenuItems'
import { chatName } from '@/core/chatprefs/chatName'
import { ChatPicker } from '@/chat/menus/ChatPicker'
import { ContactDevices } from '@/chat/menus/ContactDevices'
import { DeleteChatDialog } from '@/chat/menus/DeleteChatDialog'
import { folderChipMenuItems, folderMenuItems } from '@/chat/menus/folderMenus'
import { shareContact } from '@/chat/menus/shareContact'
import { MUTE_PRESETS } from '@/core/chatprefs/chatPrefEntry'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { reportLocalError } from '@/core/log/errorJournal'
import { Late } from '@/look/controls/Late'
import { inDialog } from '@/look/dialogs/inDialog'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'

const muteMenuItems = (jid: string): ContextMenuItem[] =>
  MUTE_PRESETS.map(({ label, ms }) => ({
    id: `mute-${label}`,
    label,
    icon: 'mute',
    onClick: () => useChatPrefs.getState().setMute(jid, ms < 0 ? -1 : Date.now() + ms),
  }))

const historyMoves = {
  send: {
    title: 'Отправить историю',
    load: async () => (await import('@/crypto/transfer/SendHistoryDialog')).SendHistoryDialog,
  },
  receive: {
    title: 'Получить историю',
    load: async () => (await import('@/crypto/transfer/ReceiveHistoryDialog')).ReceiveHistoryDialog,
  },
}
const closeHistory = () => patchChatScreen({ historyMove: null })

/** The menus and questions about chats. They lie over the whole window, whichever screen opened them. */
export function ChatOverlays() {
  const { rowMenu, muteMenu, folderMenu, folderChipMenu, deleteRequest, shareContactJid, historyMove } = useChatScreen()
  return (
    <>
      {rowMenu && (
        <ContextMenu
          {...rowMenu}
          title={chatName(rowMenu.jid)}
          items={chatContextMenuItems(rowMenu.jid, rowMenu)}
          onClose={() => patchChatScreen({ rowMenu: null })}
        />
      )}
      {muteMenu && (
        <ContextMenu
          {...muteMenu}
          title={chatName(muteMenu.jid)}
          items={muteMenuItems(muteMenu.jid)}
          onClose={() => patchChatScreen({ muteMenu: null })}
        />
      )}
      {folderMenu && (
        <ContextMenu
          {...folderMenu}
          title={chatName(folderMenu.jid)}
          items={folderMenuItems(folderMenu.jid)}
          onClose={() => patchChatScreen({ folderMenu: null })}
        />
      )}
      {folderChipMenu && (
        <ContextMenu
          {...folderChipMenu}
          items={folderChipMenuItems(folderChipMenu.id)}
          onClose={() => patchChatScreen({ folderChipMenu: null })}
        />
      )}
      {deleteRequest && <DeleteChatDialog request={deleteRequest} />}
      {shareContactJid && (
        <ChatPicker
          title="Поделиться контактом"
          question={`Кому отправить контакт «${chatName(shareContactJid)}»?`}
          excludeJid={shareContactJid}
          onPick={(jid) => {
            patchChatScreen({ shareContactJid: null })
            void shareContact(shareContactJid, jid)
          }}
          onClose={() => patchChatScreen({ shareContactJid: null })}
        />
      )}
      <ContactDevices />
      {historyMove && (
        <Late
          key={historyMove}
          load={historyMoves[historyMove].load}
          props={{ onClose: closeHistory }}
          onFailure={() => reportLocalError('chats', 'screen')}
          frame={inDialog({ title: historyMoves[historyMove].title, onClose: closeHistory })}
        />
      )}
    </>
  )
}
