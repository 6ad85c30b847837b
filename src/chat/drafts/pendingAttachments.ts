import { observableStore } from '@/core/observableStore'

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
  /** It also waits in the file outbox, which sends it to that chat when the line is back. */
  queued?: { id: string; chat: string }
}

/** The largest file that goes through the server, 1.5 GiB. */
export const maxAttachmentBytes = 1_610_612_736

/** One pack for the whole window: it goes with the next send, whatever chat is open. */
const pack = observableStore<{ attachments: readonly PendingAttachment[] }>(() => ({ attachments: [] }))

export const getPendingAttachments = (): readonly PendingAttachment[] => pack.getState().attachments
export const usePendingAttachments = (): readonly PendingAttachment[] => pack((state) => state.attachments)

function release(attachments: readonly PendingAttachment[]): void {
  for (const { previewUrl } of attachments) if (previewUrl) URL.revokeObjectURL(previewUrl)
}

/** Only what holds stays; the previews of the rest are released. */
export function keepPendingAttachments(stays: (attachment: PendingAttachment) => boolean): void {
  const before = getPendingAttachments()
  const attachments = before.filter(stays)
  if (attachments.length === before.length) return
  release(before.filter((attachment) => !attachments.includes(attachment)))
  pack.setState({ attachments })
}

export const addPendingAttachments = (added: readonly PendingAttachment[]): void =>
  pack.setState({ attachments: [...getPendingAttachments(), ...added] })

export const clearPendingAttachments = (): void => keepPendingAttachments(() => false)

export const setPendingAttachmentMode = (mode: PendingAttachment['mode']): void =>
  pack.setState({ attachments: getPendingAttachments().map((attachment) => ({ ...attachment, mode })) })

export function makePendingAttachment(
  file: Blob,
  name: string,
  mode: PendingAttachment['mode'] = 'auto',
): PendingAttachment {
  const picked = file instanceof File
  const mime = (picked && file.type) || 'application/octet-stream'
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
