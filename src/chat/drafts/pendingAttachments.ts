import { sameBareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import type { MediaKind } from '@/core/session/chatMessage'
import { dropFileOf, dropFileOutbox, isFileUnderway, waitingFileCount } from '@/media/outbox/fileOutbox'

export interface PendingAttachment {
  /** What was picked. */
  file: Blob
  name: string
  mime: string
  /** Bytes. */
  size: number
  /** "file": sent as it is; "auto": pictures may be made smaller. */
  mode: 'auto' | 'file'
  /** An object URL of a picture or video; released when the attachment leaves the list. */
  previewUrl?: string
  /** A voice message: it arrives as a player, not as a file, and is meant for nobody else. */
  spoken?: Destined
  /** It arrives as that, whatever the file is. */
  kind?: MediaKind
  /** It also waits in the file outbox, which sends it when the connection is back. */
  queued?: Destined & { id: string }
  /** It was sent there and refused. Nobody else may get it because another chat is open by then. */
  refused?: Destined
}

/** Where an attachment goes, whatever chat is open. */
interface Destined {
  chat: string
  /** Stays with it through all tries: a message may arrive although its sending failed. */
  messageId: string
}

/** The largest file that goes through the server, 1.5 GiB. */
export const maxAttachmentBytes = 1_610_612_736

/** One pack for the whole window: it goes with the next send, whatever chat is open. */
const pack = observableStore<{ attachments: readonly PendingAttachment[] }>(() => ({ attachments: [] }))

export const getPendingAttachments = (): readonly PendingAttachment[] => pack.getState().attachments
export const usePendingAttachments = (): readonly PendingAttachment[] => pack((state) => state.attachments)

/** Only what holds stays; the previews of the rest are released. */
function keep(stays: (attachment: PendingAttachment) => boolean): void {
  const before = getPendingAttachments()
  const attachments = before.filter(stays)
  if (attachments.length === before.length) return
  for (const { previewUrl } of before.filter((attachment) => !stays(attachment)))
    if (previewUrl) URL.revokeObjectURL(previewUrl)
  pack.setState({ attachments })
}

export const addPendingAttachments = (added: readonly PendingAttachment[]): void =>
  pack.setState({ attachments: [...getPendingAttachments(), ...added] })

export const clearPendingAttachments = (): void => keep(() => false)

/** What the user takes out doesn't go by itself later either. */
export function removePendingAttachment(removed: PendingAttachment): void {
  const destined = destinationOf(removed)
  if (destined) dropFileOf(destined.messageId)
  keep((attachment) => attachment !== removed)
}

export const destinationOf = ({ queued, spoken, refused }: PendingAttachment): Destined | undefined =>
  queued ?? spoken ?? refused

/** Whether the next send in that chat takes the attachment along: one that is meant for another chat stays. */
export function goesWith(chat: string, attachment: PendingAttachment): boolean {
  const destined = destinationOf(attachment)
  return !destined || sameBareJid(destined.chat, chat)
}

/** What was meant to go, and hasn't: files and video notes of the outbox, and voice messages that wait for the user. */
export const unsentFileCount = (): number =>
  waitingFileCount() + getPendingAttachments().filter(({ spoken, queued }) => spoken && !queued).length

/** Empties the pack for a send in that chat. A file that is on its way already isn't sent twice. */
export function takePendingAttachments(chat: string): PendingAttachment[] {
  const taken = getPendingAttachments().filter(
    (attachment) => goesWith(chat, attachment) && !(attachment.queued && isFileUnderway(attachment.queued.id)),
  )
  for (const { queued } of taken) if (queued) dropFileOutbox(queued.id)
  keep((attachment) => !taken.includes(attachment))
  return taken
}

/** The outbox is done with an entry: a file that was sent goes, another one is left to the user. */
export function settleQueuedAttachment(id: string, sent: boolean): void {
  if (sent) keep(({ queued }) => queued?.id !== id)
  else if (getPendingAttachments().some(({ queued }) => queued?.id === id))
    pack.setState({
      attachments: getPendingAttachments().map((attachment) =>
        attachment.queued?.id === id ? { ...attachment, queued: undefined, refused: attachment.queued } : attachment,
      ),
    })
}

/** In another tab, where a recording waited for the user too, he has sent it or taken it out. */
export const dropSettledElsewhere = (messageId: string): void =>
  keep((attachment) => destinationOf(attachment)?.messageId !== messageId)

/** What waits goes as it was sent: the server may have it already. */
export const setPendingAttachmentMode = (chosen: readonly PendingAttachment[], mode: PendingAttachment['mode']): void =>
  pack.setState({
    attachments: getPendingAttachments().map((attachment) =>
      chosen.includes(attachment) && !attachment.queued ? { ...attachment, mode } : attachment,
    ),
  })

/** A system that can't open an iPhone's photos doesn't name their type either. They are photos all the same. */
const typeByName = (name: string) => (/\.hei[cf]$/i.test(name) ? 'image/heic' : 'application/octet-stream')

export function makePendingAttachment(
  file: Blob,
  name: string,
  mode: PendingAttachment['mode'] = 'auto',
): PendingAttachment {
  const picked = file instanceof File
  const mime = (picked && file.type) || typeByName(picked ? file.name : name)
  const previewUrl = /^(image|video)\//.test(mime) ? URL.createObjectURL(file) : undefined
  return { file, name: picked ? file.name : name, mime, size: file.size, mode, previewUrl }
}

/** 1536 as "1.5 КБ". */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} КБ`
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} МБ`
  return `${(bytes / 1024 ** 3).toFixed(2)} ГБ`
}
