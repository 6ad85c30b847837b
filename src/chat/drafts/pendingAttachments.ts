import { observableStore } from '@/core/observableStore'

/** A file that was picked and not sent yet. */
export interface PendingAttachment {
  file: Blob
  name: string
  mime: string
  /** Bytes. */
  size: number
  /** "file": sent as it is; "auto": pictures may be made smaller. */
  mode: 'auto' | 'file'
}

/** The largest file that goes through the server, 1.5 GiB. */
export const maxAttachmentBytes = 1_610_612_736

/** One pack for the whole window: it goes with the next send, whatever chat is open. */
const pack = observableStore<{ attachments: readonly PendingAttachment[] }>(() => ({ attachments: [] }))

export const getPendingAttachments = (): readonly PendingAttachment[] => pack.getState().attachments
export const usePendingAttachments = (): readonly PendingAttachment[] => pack((state) => state.attachments)

export const addPendingAttachments = (added: readonly PendingAttachment[]): void =>
  pack.setState({ attachments: [...getPendingAttachments(), ...added] })

export const removePendingAttachment = (removed: PendingAttachment): void =>
  pack.setState({ attachments: getPendingAttachments().filter((attachment) => attachment !== removed) })

export const clearPendingAttachments = (): void => pack.setState({ attachments: [] })

/** Empties the pack for a send. */
export function takePendingAttachments(): readonly PendingAttachment[] {
  const taken = getPendingAttachments()
  clearPendingAttachments()
  return taken
}

export const setPendingAttachmentMode = (mode: PendingAttachment['mode']): void =>
  pack.setState({ attachments: getPendingAttachments().map((attachment) => ({ ...attachment, mode })) })

/** A system that can't open an iPhone's photos doesn't name their type either. They are photos all the same. */
const typeByName = (name: string) => (/\.hei[cf]$/i.test(name) ? 'image/heic' : 'application/octet-stream')

export function makePendingAttachment(
  file: Blob,
  name: string,
  mode: PendingAttachment['mode'] = 'auto',
): PendingAttachment {
  const picked = file instanceof File
  const mime = (picked && file.type) || typeByName(picked ? file.name : name)
  return { file, name: picked ? file.name : name, mime, size: file.size, mode }
}

/** 1536 as "1.5 КБ". */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} КБ`
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} МБ`
  return `${(bytes / 1024 ** 3).toFixed(2)} ГБ`
}
