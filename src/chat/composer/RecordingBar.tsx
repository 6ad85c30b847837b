import type { VoiceMessage } from '@/chat/composer/useVoiceMessage'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { hapticMedium } from '@/core/mobile/haptics'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'

/** From here on the hint tells what a little more would do. */
const ARMED_PX = 35
const MAX_SHIFT_PX = 70

function hintFor(locked: boolean, { x, y }: { x: number; y: number }): string {
  if (locked) return 'замок: руки свободны'
  if (y <= -ARMED_PX) return '↑ отпустите – замок'
  return x <= -ARMED_PX ? '← отпустите – отмена' : '← отмена · ↑ замок'
}

interface RecordingBarProps {
  voice: VoiceMessage
  drift: { x: number; y: number }
  openChat: string
}

/** Who gets a message whose chat isn't the open one. */
function useRecipient(chat: string | undefined, openChat: string): string | undefined {
  const contact = useSession((session) => (chat && chat !== openChat ? findContact(session.contacts, chat) : undefined))
  return useChatPrefs((prefs) => contact && prefs.displayName(contact, useSession.getState().jid ?? ''))
}

/** A running recording, with its two ends. */
export function RecordingBar({ voice, drift, openChat }: RecordingBarProps) {
  const recipient = useRecipient(voice.running?.chat, openChat)
  if (!voice.running) return null
  const { seconds, locked } = voice.running
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  const shift = locked ? 0 : Math.max(-MAX_SHIFT_PX, Math.min(0, drift.x))
  return (
    <div className="recording">
      <span className="recording-dot" />
      <time>{time}</time>
      {recipient && <strong>{recipient}</strong>}
      <div className={`recording-hint${shift <= -ARMED_PX ? ' recording-armed' : ''}`}>
        <span style={{ translate: `${shift}px` }}>{hintFor(locked, drift)}</span>
      </div>
      <IconButton icon="close" label="Отменить" onClick={voice.cancelVoice} />
      <IconButton
        icon="send"
        label="Отправить голосовое"
        title="Отправить"
        onClick={() => {
          hapticMedium()
          void voice.stopAndSendVoice()
        }}
      />
    </div>
  )
}
