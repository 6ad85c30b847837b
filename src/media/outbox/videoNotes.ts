import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { enqueueFileOutbox, sendFiles } from '@/media/outbox/fileOutbox'
import { findKeptFile, type WaitingFile } from '@/media/outbox/keptFiles'
import { noteFails, noteGoes, noteWaits, showNote } from '@/media/outbox/noteBubble'
import { RECORDING_LOST } from '@/xmpp/history/localHistory'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'

const SHORTEST_BYTES = 800

/** Sends a recorded video note. Its bubble is there from the start and shows how the sending ends. */
export async function sendVideoNoteMessage(to: string, recording: Blob, replyTo?: ReplyTarget): Promise<void> {
  const account = useSession.getState().jid
  if (!account) return
  const mime = recording.type || 'video/webm'
  const note: WaitingFile = {
    owner: bareJid(account),
    to: bareJid(to),
    file: recording,
    name: `poop-note-${Date.now()}.${mime.includes('mp4') ? 'mp4' : 'webm'}`,
    mime,
    mediaKind: 'videonote',
    replyTo,
    messageId: makeId('m'),
  }
  showNote(note)
  if (recording.size < SHORTEST_BYTES) noteFails(note, 'Запись слишком короткая или пустая')
  else await sendFiles([note])
}

/** The user tries again what the server refused. */
export async function retryVideoNote(messageId: string, peer: string): Promise<void> {
  const { jid, patchOwnMessage } = useSession.getState()
  const note = await findKeptFile({ owner: bareJid(jid), messageId })
  if (!note) return patchOwnMessage(messageId, { receipt: 'failed', sendError: RECORDING_LOST })
  noteGoes(note)
  return sendFiles([{ ...note, to: bareJid(peer) }])
}

/** After a restart. `error`: why it waits. */
export function showKeptNote(note: WaitingFile, error: string): void {
  showNote(note)
  if (note.held) noteFails(note, '')
  else noteWaits(note, error)
  enqueueFileOutbox(note, error)
}
