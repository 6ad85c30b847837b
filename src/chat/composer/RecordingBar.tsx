import { releaseAt } from '@/chat/composer/useRecordPress'
import { putVoiceAway, stopAndSendVoice, useVoice } from '@/chat/composer/voiceMessage'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { hapticMedium } from '@/core/mobile/haptics'
import type { Way } from '@/core/mobile/useDrag'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'
import { RECORDING_BROKE } from '@/media/recorder/recorderFormats'

const MAX_SHIFT_PX = 70
const NO_DRIFT: Way = { x: 0, y: 0 }
const HINTS = { lock: '↑ отпустите – замок', cancel: '← отпустите – отмена', send: '← отмена · ↑ замок' }

interface RecordingBarProps {
  drift?: Way
  openChat?: string
}

/** Who gets a message whose chat isn't the open one. */
export function useRecipient(chat: string | undefined, openChat?: string): string | undefined {
  const contact = useSession((session) => (chat && chat !== openChat ? findContact(session.contacts, chat) : undefined))
  return useChatPrefs((prefs) => contact && prefs.displayName(contact, useSession.getState().jid ?? ''))
}

/** A running recording, with its two ends. */
export function RecordingBar({ drift = NO_DRIFT, openChat }: RecordingBarProps) {
  const running = useVoice((voice) => voice.running)
  const recipient = useRecipient(running?.chat, openChat)
  if (!running) return null
  const { seconds, locked, broken } = running
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  const release = releaseAt(drift)
  const hint = locked ? 'замок: руки свободны' : HINTS[release]
  const [arrow, ...words] = (broken ? '' : hint).split(' ')
  const shift = locked ? 0 : Math.max(-MAX_SHIFT_PX, Math.min(0, drift.x))
  return (
    <div className={`recording${broken ? ' recording-broken' : ''}`}>
      {broken && <p role="alert">{RECORDING_BROKE}</p>}
      <span className="recording-dot" />
      <time>{time}</time>
      {recipient ? (
        <strong className="ui-cut">{recipient}</strong>
      ) : (
        <div className={`recording-hint ui-cut${!locked && release === 'cancel' ? ' recording-armed' : ''}`}>
          <span style={{ translate: `${shift}px` }}>{arrow}</span> {words.join(' ')}
        </div>
      )}
      {/* A call's bar comes down to where they were, with the button that hangs up. */}
      <IconButton icon="close" label="Отменить" data-farewell onClick={() => void putVoiceAway()} />
      <IconButton
        data-farewell
        icon="send"
        label="Отправить голосовое"
        title="Отправить"
        onClick={() => {
          hapticMedium()
          void stopAndSendVoice()
        }}
      >
        <span className="only-wide">Отправить голосовое</span>
      </IconButton>
    </div>
  )
}
