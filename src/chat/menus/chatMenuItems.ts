import { type MenuAnchor, patchChatScreen } from '@/chat/chatScreenStore'
import { exportChatLog } from '@/chat/menus/chatLogDump'
import { clearChatHistory } from '@/chat/menus/clearChats'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { removeWallpaper } from '@/chat/menus/keptWallpapers'
import { chooseWallpaper } from '@/chat/menus/wallpaper'
import { openPromptDialog } from '@/core/ask/prompt'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { isCabinRoom, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import type { ContextMenuItem } from '@/look/menu/ContextMenu'
import { openGeoMap } from '@/media/location/geoLink'
import { hasGeoLink } from '@/media/location/geoSession'

/** Items that are there only sometimes. */
export const only = (when: boolean, ...items: ContextMenuItem[]): ContextMenuItem[] => (when ? items : [])

/** Everything that one can do with a chat as a whole. `anchor` is where its menu stands. */
export function chatContextMenuItems(jid: string, anchor?: MenuAnchor): ContextMenuItem[] {
  const { jid: account, contacts } = useSession.getState()
  const prefs = useChatPrefs.getState()
  const contact = findContact(contacts, jid)
  const kind = contact?.kind
  const saved = sameBareJid(jid, account)
  const person = !saved && !isRoom(contact)
  const muted = prefs.isMuted(jid)
  const archived = prefs.isArchived(jid)
  const submenu = { jid, x: (anchor?.x ?? 80) + 24, y: anchor?.y ?? 120 }

  return [
    {
      id: 'pin',
      label: prefs.isPinned(jid, kind) ? 'Открепить' : 'Закрепить вверху',
      icon: 'pin',
      onClick: () => prefs.togglePin(jid, kind),
    },
    ...only(
      person,
      { id: 'omemo-devices', label: 'Устройства OMEMO…', icon: 'lock', onClick: () => openOmemoDevices(jid) },
      {
        id: 'share-contact',
        label: 'Поделиться контактом',
        icon: 'contact',
        onClick: () => patchChatScreen({ shareContactJid: jid }),
      },
    ),
    muted
      ? { id: 'unmute', label: 'Включить звук', icon: 'speaker', onClick: () => prefs.setMute(jid) }
      : {
          id: 'mute',
          label: 'Выключить уведомления',
          icon: 'mute',
          onClick: () => patchChatScreen({ muteMenu: submenu }),
        },
    {
      id: 'folder',
      label: 'В папку…',
      icon: 'folder-plus',
      onClick: () => patchChatScreen({ folderMenu: submenu }),
    },
    {
      id: 'archive',
      label: archived ? 'Вернуть из архива' : 'В архив',
      icon: 'archive',
      onClick() {
        prefs.setArchived(jid, !archived)
        showToast(archived ? 'Чат вернулся в список' : 'Чат в архиве. Меню списка → «Архив»')
      },
    },
    {
      id: 'rename',
      label: saved ? 'Переименовать (локально)' : 'Переименовать',
      icon: 'edit',
      onClick: () =>
        openPromptDialog({
          title: isRoom(contact) ? 'Название – только у вас' : 'Имя контакта',
          initial: contact ? prefs.displayName(contact, account) : jid,
          onSubmit: (name) => prefs.setNickname(jid, name),
        }),
    },
    { id: 'wallpaper', label: 'Фон чата…', icon: 'image', onClick: () => void chooseWallpaper(jid) },
    { id: 'wallpaper-clear', label: 'Убрать фон', icon: 'close', onClick: () => removeWallpaper(jid) },
    {
      id: 'geo',
      label: hasGeoLink(jid) ? 'Связь GPS' : 'Показать, где я (связь GPS)',
      icon: 'globe',
      onClick: () => openGeoMap(jid),
    },
    {
      id: 'chat-log',
      label: 'Выгрузить полные логи диалога',
      icon: 'download',
      onClick: () => void exportAndTell(jid),
    },
    { id: 'clear', label: 'Очистить историю (у меня)', icon: 'trash', onClick: () => void clearChatHistory(jid) },
    ...only(!saved, {
      id: 'delete',
      label: 'Удалить чат (у меня)',
      icon: 'trash',
      danger: true,
      onClick() {
        const room = isRoom(contact) || Boolean(contact?.mucNick) || isCabinRoom(jid)
        const unroster = !room && (contact?.subscription ?? 'none') === 'none'
        patchChatScreen({ deleteRequest: { peer: jid, room, unroster } })
      },
    }),
  ]
}

async function exportAndTell(jid: string): Promise<void> {
  const { ok, via, error } = await exportChatLog(jid)
  if (!ok) showToast(error || 'Не удалось выгрузить лог')
  else
    showToast(via === 'clipboard' ? 'Лог скопирован. Вставьте его в чат со мной.' : 'Лог сохранён. Пришлите этот файл.')
}
