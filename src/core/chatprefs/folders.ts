import type { ChatFolder } from '@/core/chatprefs/chatPrefEntry'
import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'

const DEFAULT_NAME = 'Папка'

function newFolderId(): string {
  const tail = [...crypto.getRandomValues(new Uint8Array(5))].map((byte) => (byte % 36).toString(36)).join('')
  return `fld-${Date.now().toString(36)}-${tail}`
}

const storedText = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : undefined

/** The stored folders that can be used; one without a place gets its position. */
export function normalizeFolders(stored: unknown): ChatFolder[] {
  if (!Array.isArray(stored)) return []
  return stored.flatMap((value: unknown, index) => {
    const { id, name, jids, order } = recordOf(value)
    const [key, title] = [storedText(id), storedText(name)]
    if (!key || title === undefined) return []
    const members = (Array.isArray(jids) ? jids : []).map((jid: unknown) =>
      typeof jid === 'string' ? bareJid(jid) : '',
    )
    return {
      id: key,
      name: title || DEFAULT_NAME,
      jids: members.filter(Boolean),
      order: typeof order === 'number' ? order : index + 1,
    }
  })
}

export interface FolderOperations {
  /** Answers the new folder's id. */
  createFolder: (name: string) => string
  renameFolder: (id: string, name: string) => void
  deleteFolder: (id: string) => void
  addToFolder: (id: string, jid: string) => void
  removeFromFolder: (id: string, jid: string) => void
  toggleInFolder: (id: string, jid: string) => void
  foldersForJid: (jid: string) => ChatFolder[]
}

export function folderOperations(
  folders: () => ChatFolder[],
  store: (folders: ChatFolder[]) => void,
): FolderOperations {
  const change = (id: string, edit: (folder: ChatFolder) => ChatFolder) => {
    if (folders().some((folder) => folder.id === id))
      store(folders().map((folder) => (folder.id === id ? edit(folder) : folder)))
  }
  const withoutJid = (folder: ChatFolder, jid: string) => folder.jids.filter((other) => bareJid(other) !== bareJid(jid))

  const add = (id: string, jid: string) => {
    const added = bareJid(jid)
    if (added) change(id, (folder) => ({ ...folder, jids: [...new Set([...folder.jids.map(bareJid), added])] }))
  }
  const remove = (id: string, jid: string) => change(id, (folder) => ({ ...folder, jids: withoutJid(folder, jid) }))

  return {
    createFolder(name) {
      const id = newFolderId()
      const order = Math.max(0, ...folders().map((folder) => folder.order)) + 1
      store([...folders(), { id, name: name.trim() || DEFAULT_NAME, jids: [], order }])
      return id
    },
    renameFolder(id, name) {
      if (name.trim()) change(id, (folder) => ({ ...folder, name: name.trim() }))
    },
    deleteFolder: (id) => store(folders().filter((folder) => folder.id !== id)),
    addToFolder: add,
    removeFromFolder: remove,
    toggleInFolder(id, jid) {
      const folder = folders().find((candidate) => candidate.id === id)
      if (folder) (withoutJid(folder, jid).length < folder.jids.length ? remove : add)(id, jid)
    },
    foldersForJid: (jid) => folders().filter((folder) => withoutJid(folder, jid).length < folder.jids.length),
  }
}
