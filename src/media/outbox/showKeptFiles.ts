import { enqueueFileOutbox, flushFileOutbox, hasFileLeft, isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import { forgetFile, isStored, readKeptFiles, type WaitingFile } from '@/media/outbox/keptFiles'
import { showKeptNote } from '@/media/outbox/videoNotes'
import { onLocalHistoryReady } from '@/xmpp/history/localHistory'

const WHY = 'Программа была закрыта'

function show(waiting: WaitingFile): void {
  if (hasFileLeft(waiting)) forgetFile(waiting)
  else if (waiting.mediaKind === 'videonote') showKeptNote(waiting, WHY)
  else enqueueFileOutbox(waiting, WHY)
}

/** What waited when the program ended waits again, where the user left it. */
export async function showKeptFiles(owner: string): Promise<void> {
  const files = await readKeptFiles(owner)
  // The stored history has the bubbles of video notes.
  onLocalHistoryReady(() => {
    if (files.length === 0 || !isCurrentFileOwner(owner)) return
    files.filter(({ messageId }) => isStored(messageId)).forEach(show) // the rest was taken out meanwhile
    void flushFileOutbox()
  })
}
