import type { useRecordPress } from '@/chat/composer/useRecordPress'
import { recordVoiceMessage, runningVoice, stopAndSendVoice, useVoice } from '@/chat/composer/voiceMessage'
import type { WritingPlace } from '@/chat/drafts/composerDraft'
import { sameBareJid } from '@/core/jid'
import { hapticLight } from '@/core/mobile/haptics'
import { showToast } from '@/core/notify/toast'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { IconButton } from '@/look/controls/IconButton'

/** What the one recording button of a phone records. */
export type RecordMode = 'voice' | 'video'

interface RecordButtonProps {
  place: WritingPlace
  press: ReturnType<typeof useRecordPress>
  disabled: boolean
  mode: RecordMode
  onMode: (mode: RecordMode) => void
}

const WIDE_TITLE =
  'Голосовое: клик – записать, второй клик – отправить · зажать – говорить, отпустить – отправить · влево – отмена · вверх – замок'
const VOICE_TITLE = 'Голосовое: тап – переключить на каку, зажать – записать'
const VIDEO_TITLE = 'Кака: тап – переключить на голос, зажать – записать'

/** Hold to speak. A click records hands-free in the wide layout, and changes what is recorded on a phone. */
export function RecordButton({ place, press, disabled, mode, onMode }: RecordButtonProps) {
  const mobile = useMobileShell()
  const video = mobile && mode === 'video'
  const recording = useVoice(({ running }) => running !== undefined)
  /** What is spoken here mustn't go there: the recording has buttons of its own beside its chat's name. */
  const isForOther = useVoice(({ running }) => running !== undefined && !sameBareJid(running.chat, place.chat))

  function click(): void {
    if (press.wasHeld()) return
    if (runningVoice()) void stopAndSendVoice()
    else if (!mobile) void recordVoiceMessage(place.owner, place.chat, { locked: true })
    else {
      onMode(video ? 'voice' : 'video')
      hapticLight()
      const what = video ? 'записать голос' : 'открыть камеру. Голос – нажмите ещё раз'
      showToast(`Удерживайте, чтобы ${what}`, { brief: true })
    }
  }

  return (
    <IconButton
      icon={video ? 'poop' : 'mic'}
      label={video ? 'Кака' : 'Голосовое'}
      title={mobile ? (video ? VIDEO_TITLE : VOICE_TITLE) : WIDE_TITLE}
      className="composer-record"
      aria-pressed={recording || video}
      disabled={disabled || isForOther}
      {...press.handlers}
      onContextMenu={(event) => event.preventDefault()}
      onClick={click}
    />
  )
}
