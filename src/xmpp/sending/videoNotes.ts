import { perAccount } from '@/core/account/perAccount'
import { errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { RECORDING_LOST } from '@/xmpp/history/localHistory'
import { isRoomJid } from '@/xmpp/rooms/roomJid'
import { findOwnMessage, placeByConfirmation } from '@/xmpp/sending/ownMessages'
import { sendFileMessage } from '@/xmpp/sending/sendFile'
import { rememberBlobUrl } from '@/xmpp/sending/sentPreviews'

/** A recording can't be picked again like a file: it is kept by message id until it is sent. */
const videoNoteRecordings = perAccount(() => new Map<string, Blob>())

const SHORTEST_BYTES = 800

const FRIENDLY_ERRORS: [RegExp, string][] = [
  [/not connected|не подключен/i, 'Нет сети. Нажмите Повторить, когда связь вернётся'],
  [/таймаут|timeout/i, 'Сеть не успела. Нажмите Повторить'],
  [/network|fetch|econn|offline/i, 'Сеть оборвалась. Нажмите Повторить'],
]
export const friendlySendError = (text: string): string =>
  FRIENDLY_ERRORS.find(([pattern]) => pattern.test(text))?.[1] ?? text

/** Sends a recorded video note. Its bubble is there from the start and shows how the sending ends. */
export async function sendVideoNoteMessage(
  to: string,
  recording: Blob,
  { existingId }: { existingId?: string } = {},
): Promise<void> {
  const { jid: account, addMessage, patchOwnMessage, updateReceipt } = useSession.getState()
  const mime = recording.type || 'video/webm'
  const fileName = `poop-note-${Date.now()}.${mime.includes('mp4') ? 'mp4' : 'webm'}`
  const peer = bareJid(to)
  const id = existingId ?? makeId('m')
  videoNoteRecordings().set(id, recording)
  if (existingId) patchOwnMessage(id, { receipt: 'sending', sendError: undefined, returned: undefined })
  else if (account) {
    const preview = URL.createObjectURL(recording)
    rememberBlobUrl(id, preview)
    addMessage({
      id,
      from: bareJid(account),
      to: peer,
      body: '',
      ts: timeOfNew(peer),
      mine: true,
      mediaKind: 'videonote',
      mediaUrl: preview,
      fileName,
      fileSize: recording.size,
      mime,
      receipt: 'sending',
    })
  }
  const fail = (sendError: string) => patchOwnMessage(id, { receipt: 'failed', sendError })
  if (recording.size < SHORTEST_BYTES) return fail('Запись слишком короткая или пустая')
  try {
    await sendFileMessage(peer, recording, fileName, mime, { mediaKind: 'videonote', skipAdd: true, existingId: id })
  } catch (error) {
    return fail(friendlySendError(errorText(error)))
  }
  videoNoteRecordings().delete(id)
  const group = isRoomJid(peer)
  if (!group) placeByConfirmation(id, peer) // others went on writing while it was uploaded
  patchOwnMessage(id, { sendError: undefined, ...(group && { receipt: undefined }) })
  // Never lowers: the peer's receipt may have come first.
  if (!group) updateReceipt(id, 'sent', peer)
}

export async function retryVideoNote(id: string, peer: string): Promise<void> {
  const recording = videoNoteRecordings().get(id)
  if (recording) return sendVideoNoteMessage(peer, recording, { existingId: id })
  useSession.getState().patchOwnMessage(id, { receipt: 'failed', sendError: RECORDING_LOST })
}

/** Sends what the last connection lost. */
export function retryFailedPoops(): void {
  if (useSession.getState().conn !== 'online') return
  for (const id of videoNoteRecordings().keys()) {
    const message = findOwnMessage(id)
    if (message?.receipt === 'failed') void retryVideoNote(id, message.to)
  }
}
