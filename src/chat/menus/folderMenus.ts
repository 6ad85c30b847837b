import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { openPromptDialog } from '@/core/ask/prompt'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import type { ContextMenuItem } from '@/look/menu/ContextMenu'

/** Puts a chat into folders, or takes it out. */
export function folderMenuItems(jid: string): ContextMenuItem[] {
  const { folders, toggleInFolder, createFolder, addToFolder } = useChatPrefs.getState()
  const choices = folders
    .toSorted((a, b) => a.order - b.order)
    .map(({ id, name, jids }): ContextMenuItem => {
      const inside = jids.includes(bareJid(jid))
      return {
        id: `folder-${id}`,
        label: name,
        icon: inside ? 'check' : 'folder-plus',
        onClick() {
          toggleInFolder(id, jid)
          showToast(inside ? `Убран из папки «${name}»` : `В папке «${name}». Чипы над списком`)
        },
      }
    })
  const create = (name: string) => {
    addToFolder(createFolder(name), jid)
    showToast(`Папка «${name}» создана, чат внутри`)
  }
  return [
    ...choices,
    {
      id: 'folder-new',
      label: 'Новая папка…',
      icon: 'plus',
      onClick: () => openPromptDialog({ title: 'Название папки', onSubmit: create }),
    },
  ]
}

/** Changes a folder itself. */
export function folderChipMenuItems(id: string): ContextMenuItem[] {
  const { folders, renameFolder, deleteFolder } = useChatPrefs.getState()
  return [
    {
      id: 'folder-rename',
      label: 'Переименовать папку',
      icon: 'edit',
      onClick: () =>
        openPromptDialog({
          title: 'Название папки',
          initial: folders.find((folder) => folder.id === id)?.name,
          onSubmit: (name) => renameFolder(id, name),
        }),
    },
    {
      id: 'folder-delete',
      label: 'Удалить папку (чаты останутся)',
      icon: 'trash',
      onClick() {
        if (useChatScreen.getState().folderId === id) patchChatScreen({ folderId: null })
        deleteFolder(id)
      },
    },
  ]
}
