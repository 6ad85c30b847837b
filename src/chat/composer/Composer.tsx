import { useLayoutEffect, useMemo, useState } from 'react'
import { useCryptoMode } from '@/chat/composer/cryptoMode'
import { MessageForm } from '@/chat/composer/MessageForm'
import type { RecordMode } from '@/chat/composer/RecordButton'
import { useRecipient } from '@/chat/composer/RecordingBar'
import { useVideoNote } from '@/chat/composer/useVideoNote'
import { showComposer } from '@/chat/composer/voiceMessage'
import { placeKey, type WritingPlace } from '@/chat/drafts/composerDraft'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { reportLocalError } from '@/core/log/errorJournal'
import { useSession } from '@/core/session/sessionStore'
import { Late } from '@/look/controls/Late'
import { Dialog } from '@/look/dialogs/Dialog'
import { loadRecorder } from '@/media/recorder/loadRecorder'

export interface ComposerProps {
  /** JID of the chat: a person, a room, or the own account for notes. */
  to: string
  /** Whether the field takes the focus when the chat opens. */
  autoFocus?: boolean
  /** Stands in the empty field in place of a saying. */
  placeholder?: string
  /** Offers the ways to send a message that encryption holds back. */
  onTrustRequired?: (peer: string, message?: ChatMessage) => void
}

/** Where messages are written and spoken. */
export function Composer(props: ComposerProps) {
  const owner = useSession((session) => bareJid(session.jid))
  const mode = useCryptoMode(owner, props.to)
  const place = useMemo<WritingPlace>(() => ({ owner, chat: props.to, mode }), [owner, props.to, mode])
  const videoNote = useVideoNote(owner)
  const recipient = useRecipient(videoNote.chat)
  const [recordMode, setRecordMode] = useState<RecordMode>('voice')
  useLayoutEffect(showComposer, [])
  return (
    <>
      {videoNote.open && (
        <Late
          key={owner}
          load={loadRecorder}
          props={{ recipient, onClose: videoNote.close, onRecorded: (note) => void videoNote.send(note) }}
          onFailure={() => reportLocalError('chats', 'screen')}
          frame={(words) => (
            <Dialog title="Кака" onClose={videoNote.close}>
              {words}
            </Dialog>
          )}
        />
      )}
      <MessageForm
        key={placeKey(place)}
        {...props}
        place={place}
        videoNote={videoNote}
        recordMode={recordMode}
        onRecordMode={setRecordMode}
      />
    </>
  )
}
