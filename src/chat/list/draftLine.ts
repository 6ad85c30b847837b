import { getChatDraft } from '@/chat/drafts/chatDrafts'
import { getPendingAttachments } from '@/chat/drafts/pendingAttachments'
import { countOf } from '@/core/countOf'
import { filesTo, type OutboxFile } from '@/media/outbox/fileOutbox'

/** As previews say it: with an emoji for the kind. */
function filesLine(files: readonly { mime: string }[]): string {
  const areAll = (kind: string) => files.every(({ mime }) => mime.startsWith(kind))
  if (files.length === 0) return ''
  if (areAll('image/')) return `🖼 ${files.length} фото`
  return areAll('video/') ? `🎬 ${files.length} видео` : `📎 ${countOf(files.length, 'файл', 'файла', 'файлов')}`
}

/**
 * What was begun in a chat and not sent: the words, or else the files that were picked. Whoever was interrupted would take
 * what he sent before for them.
 */
export function draftLine(chat: string, waiting: readonly OutboxFile[]): string {
  const fromBefore = filesTo(chat, waiting).filter(({ pickedAt }) => pickedAt) // the program was closed since
  return getChatDraft(chat).trim() || filesLine([...fromBefore, ...getPendingAttachments(chat)])
}
