import { useState } from 'react'
import { takeReply } from '@/chat/composer/sendComposed'
import { requestScrollToBottom, writeOn } from '@/chat/text/chatEvents'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import { sendVideoNoteMessage } from '@/media/outbox/videoNotes'
import { repairRecording } from '@/media/transport/repairRecording'

/** The open video recorder. Its note goes to the chat that was open when it was opened. */
export function useVideoNote(owner: string) {
  const [chat, setChat] = useState<string>()

  async function send(recorded: Blob): Promise<void> {
    setChat(undefined)
    const note = new Blob([repairRecording(new Uint8Array(await recorded.arrayBuffer()))], { type: recorded.type })
    if (!chat || !isCurrentFileOwner(owner)) return
    writeOn()
    try {
      const sent = sendVideoNoteMessage(chat, note, takeReply(chat))
      requestScrollToBottom() // its bubble is there at once
      await sent
    } catch (error) {
      if (isCurrentFileOwner(owner)) showToast(userErrorText(error))
    }
  }

  return { open: chat !== undefined, chat, record: setChat, close: () => setChat(undefined), send }
}

export type VideoNote = ReturnType<typeof useVideoNote>
