import { addPendingAttachments, getPendingAttachments, makePendingAttachment } from '@/chat/drafts/pendingAttachments'
import { enqueueFileOutbox, flushFileOutbox, hasFileLeft, isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import { forgetFile, readKeptFiles, type WaitingFile } from '@/media/outbox/keptFiles'
import { showKeptNote } from '@/media/outbox/videoNotes'
import { onLocalHistoryReady } from '@/xmpp/history/localHistory'

const WHY = 'Программа была закрыта'

function show(waiting: WaitingFile): void {
  const { file, name, to: chat, messageId, mediaKind, spoken, held } = waiting
  if (hasFileLeft(waiting)) return forgetFile(waiting)
  if (mediaKind === 'videonote') return showKeptNote(waiting, WHY)
  if (getPendingAttachments().some((other) => (other.queued ?? other.spoken)?.messageId === messageId)) return
  const id = held ? null : enqueueFileOutbox({ ...waiting, error: WHY }, { found: true })
  addPendingAttachments([
    {
      ...makePendingAttachment(file, name, mediaKind === 'file' ? 'file' : 'auto'),
      ...(mediaKind && mediaKind !== 'file' && { kind: mediaKind }),
      ...(spoken && { spoken: { chat, messageId } }),
      ...(id && { queued: { id, chat, messageId } }),
    },
  ])
}

/** What waited when the program ended waits again, where the user left it. */
export async function showKeptFiles(owner: string): Promise<void> {
  const files = await readKeptFiles(owner)
  // The stored history has the bubbles of video notes.
  onLocalHistoryReady(() => {
    if (files.length === 0 || !isCurrentFileOwner(owner)) return
    files.forEach(show)
    void flushFileOutbox()
  })
}
