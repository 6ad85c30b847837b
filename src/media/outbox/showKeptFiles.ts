import { enqueueFileOutbox, filesTo, flushFileOutbox, hasFileLeft, isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import {
  areFilesKept,
  findKeptFile,
  forgetFile,
  isStored,
  readKeptFiles,
  type WaitingFile,
} from '@/media/outbox/keptFiles'
import { tellLostFilms } from '@/media/outbox/lostFilms'
import { showKeptNote } from '@/media/outbox/videoNotes'
import { captureSession } from '@/xmpp/client/captureSession'
import { onLocalHistoryReady } from '@/xmpp/history/localHistory'
import { encryption } from '@/xmpp/ports'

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
    if (!isCurrentFileOwner(owner) || files.length === 0) return
    files.filter(({ messageId }) => isStored(messageId)).forEach(show) // the rest was taken out meanwhile
    void flushFileOutbox()
  })
}

/** A tab without keys leaves it to the one that has them. */
export async function takeLeftFile(messageId: string): Promise<void> {
  if (!encryption.canEncrypt()) return
  const { account, sameAccount } = captureSession()
  const file = await findKeptFile({ owner: account, messageId })
  if (!file || !sameAccount()) return
  show(file)
  await flushFileOutbox()
}

/** Tells of films that were on their way when the program ended, as soon as this page has the keys. */
export async function showLostFilms(): Promise<void> {
  const { account, sameAccount } = captureSession()
  await areFilesKept() // what had reached the disk is known by then
  onLocalHistoryReady(() => {
    if (!account || !sameAccount() || !encryption.canEncrypt()) return
    const isGoing = ({ to, messageId }: Pick<WaitingFile, 'to' | 'messageId'>) =>
      isStored(messageId) || filesTo(to).some((file) => file.messageId === messageId)
    tellLostFilms(account, isGoing, hasFileLeft)
  })
}
