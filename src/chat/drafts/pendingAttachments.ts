import { draftKey } from '@/chat/drafts/chatDrafts'
import { makeId } from '@/core/ids'
import { observableStore } from '@/core/observableStore'
import { dropFileOf } from '@/media/outbox/fileOutbox'

/** A file that was picked and not sent yet. */
export interface PendingAttachment {
  file: Blob
  name: string
  mime: string
  /** Bytes. */
  size: number
  /** "file": sent as it is; "auto": pictures may be made smaller. */
  mode: 'auto' | 'file'
  /** Of the message that it will be. */
  messageId: string
}

/** The largest file that goes through the server, 1.5 GiB. */
export const maxAttachmentBytes = 1_610_612_736

type Pack = readonly PendingAttachment[]

/** What was picked for a chat waits there, as its draft does: by draft key. */
const packs = observableStore<Record<string, Pack>>(() => ({}))
const EMPTY: Pack = []

export const getPendingAttachments = (chat: string): Pack => packs.getState()[draftKey(chat)] ?? EMPTY
export const usePendingAttachments = (chat: string): Pack => packs((all) => all[draftKey(chat)] ?? EMPTY)

const setPack = (chat: string, pack: Pack) => packs.setState({ [draftKey(chat)]: pack })

export const addPendingAttachments = (chat: string, added: Pack): void =>
  setPack(chat, [...getPendingAttachments(chat), ...added])

export function removePendingAttachment(chat: string, removed: PendingAttachment): void {
  dropFileOf(removed.messageId)
  setPack(
    chat,
    getPendingAttachments(chat).filter((attachment) => attachment !== removed),
  )
}

export const clearPendingAttachments = (): void => packs.setState({}, true)

/** Empties the chat's pack for a send. */
export function takePendingAttachments(chat: string): Pack {
  const taken = getPendingAttachments(chat)
  setPack(chat, EMPTY)
  return taken
}

export const setPendingAttachmentMode = (chat: string, mode: PendingAttachment['mode']): void =>
  setPack(
    chat,
    getPendingAttachments(chat).map((attachment) => ({ ...attachment, mode })),
  )

/** A system that can't open an iPhone's photos doesn't name their type either. They are photos all the same. */
const typeByName = (name: string) => (/\.hei[cf]$/i.test(name) ? 'image/heic' : 'application/octet-stream')

export function makePendingAttachment(
  file: Blob,
  name: string,
  mode: PendingAttachment['mode'] = 'auto',
): PendingAttachment {
  const picked = file instanceof File
  const mime = (picked && file.type) || typeByName(picked ? file.name : name)
  return { file, name: picked ? file.name : name, mime, size: file.size, mode, messageId: makeId('m') }
}

/** 1536 as "1.5 КБ". */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} КБ`
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} МБ`
  return `${(bytes / 1024 ** 3).toFixed(2)} ГБ`
}
