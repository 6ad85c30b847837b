import { perAccount } from '@/core/account/perAccount'
import {
  enqueueFileOutbox,
  flushFileOutbox,
  hasFileLeft,
  isCurrentFileOwner,
  isPickedHere,
} from '@/media/outbox/fileOutbox'
import {
  areFilesKept,
  findKeptFile,
  forgetFile,
  isStored,
  readKeptFiles,
  type WaitingFile,
} from '@/media/outbox/keptFiles'
import { tellLostFiles } from '@/media/outbox/lostFiles'
import { showKeptNote } from '@/media/outbox/videoNotes'
import { captureSession } from '@/xmpp/client/captureSession'
import { onLocalHistoryReady } from '@/xmpp/history/localHistory'
import { encryption } from '@/xmpp/ports'

const WHY = 'Программа была закрыта'

/** So long photos wait that were picked and never sent. */
const PICKED_MS = 30 * 24 * 3_600_000

function show(waiting: WaitingFile): void {
  const { pickedAt, messageId } = waiting
  if (hasFileLeft(waiting) || (pickedAt && Date.now() - pickedAt > PICKED_MS)) forgetFile(waiting)
  else if (pickedAt) {
    if (!isPickedHere(messageId)) enqueueFileOutbox(waiting, '')
  } else if (waiting.mediaKind === 'videonote') showKeptNote(waiting, WHY)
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

const hasToldLost = perAccount(() => ({ current: false }))

/**
 * Tells of what was lost with an earlier page, once this one has the keys. Later it would take for lost what another tab
 * without keys still has.
 */
export async function showLostFiles(): Promise<void> {
  const { account, sameAccount } = captureSession()
  await areFilesKept() // what had reached the disk is known by then
  onLocalHistoryReady(() => {
    if (!account || !sameAccount() || !encryption.canEncrypt() || hasToldLost().current) return
    hasToldLost().current = true
    tellLostFiles(account, (file) => isStored(file.messageId) || hasFileLeft(file))
  })
}
