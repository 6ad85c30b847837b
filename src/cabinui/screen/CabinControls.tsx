import type { Ref } from 'react'
import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import { cabinList } from '@/cabins/list/cabinList'
import { cabinSession } from '@/cabins/ports'
import { attempt } from '@/cabinui/attempt'
import { leaveNoFocus, usePushToTalk } from '@/cabinui/screen/pushToTalk'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { useScreenShare } from '@/cabinui/screen/useScreenShare'
import { deafenButtonTitle, micButtonTitle } from '@/cabinui/voiceTitles'
import { displayCaptureSupported } from '@/calls/capture/captureSupport'
import { CallButton } from '@/callui/CallButton'
import { AudioOutputSlot } from '@/callui/pickers/AudioOutputPicker'
import { detectPlatform } from '@/core/platform/detect'
import { Badge } from '@/look/controls/Badge'
import { Button } from '@/look/controls/Button'

interface CabinControlsProps {
  cabin: OpenCabin
  chatOpen: boolean
  onToggleChat: () => void
  chatToggle: Ref<HTMLButtonElement>
}

/** The lowest band of the cabin. What comes and goes does so in its middle: whoever presses again meets the same button. */
export function CabinControls({ cabin, chatOpen, onToggleChat, chatToggle }: CabinControlsProps) {
  const { room, voice, music, media, cabin: contact } = cabin
  const sharing = media.room === room && media.sharing
  const screen = useScreenShare(room, sharing)
  const unread = contact?.unread ?? 0
  return (
    <div className="cabin-bar" role="toolbar" aria-label="Управление каютой" onMouseDown={leaveNoFocus}>
      {voice === 'on' ? (
        <VoiceControls cabin={cabin} />
      ) : music.voiceWaits ? (
        <Button icon="phone-off" className="cabin-bar-join" onClick={() => attempt(() => cabinSession.leaveVoice())}>
          Не ждать
        </Button>
      ) : (
        <Button
          kind="filled"
          icon="phone"
          className="cabin-bar-join"
          busy={voice === 'joining'}
          data-farewell // the microphone comes there
          onClick={() => attempt(() => cabinList.join(room))}
        >
          {voice === 'joining' ? 'Подключаем…' : 'Войти'}
        </Button>
      )}
      {sharing && <CallButton icon="screen-stop" label="Остановить показ экрана" data-farewell onClick={screen.stop} />}
      {!(sharing && detectPlatform() === 'android') && (
        <CallButton
          icon="monitor"
          label="Экран"
          title={sharing ? 'Идёт демонстрация экрана' : 'Демонстрация экрана'}
          pressed={sharing || undefined}
          aria-expanded={screen.choosing}
          disabled={!displayCaptureSupported()}
          onClick={screen.open}
        />
      )}
      <CallButton
        icon="phone-off"
        label="Выйти из каюты"
        tone="drop"
        onClick={() => attempt(() => cabinList.leave())}
      />
      <CallButton
        ref={chatToggle}
        icon="chat"
        label={unread > 0 ? `Чат каюты, непрочитанных: ${unread}` : 'Чат каюты'}
        title="Чат каюты"
        aria-expanded={chatOpen}
        aria-controls={chatOpen ? 'cabin-chat' : undefined}
        onClick={onToggleChat}
      >
        {!chatOpen && <Badge count={unread} label="непрочитанных" />}
      </CallButton>
      {screen.picker}
    </div>
  )
}

/** What one only has while talking. */
function VoiceControls({ cabin: { room, media, music } }: { cabin: OpenCabin }) {
  const { micOn, ptt, deafened } = music
  const talk = usePushToTalk(ptt)
  const camOn = media.room === room && media.self.cam
  return (
    <div className="cabin-bar-voice">
      <CallButton
        icon={micOn ? 'mic' : 'mic-off'}
        label={ptt ? 'Рация' : 'Микрофон'}
        title={micButtonTitle({ ptt, micOn })}
        pressed={micOn}
        className={ptt ? 'cabin-talk' : ''}
        onClick={() => {
          if (!ptt) cabinSession.setMicOn(!micOn)
        }}
        {...talk}
      />
      <CallButton
        icon={deafened ? 'headphones-off' : 'headphones'}
        label="Звук каюты"
        title={deafenButtonTitle(deafened)}
        pressed={!deafened}
        onClick={() => cabinSession.setDeafened(!deafened)}
      />
      <AudioOutputSlot variant="cabin" />
      <CallButton
        icon="camera"
        label="Камера"
        pressed={camOn}
        onClick={() =>
          attempt(async () => {
            const calls = await loadRoomCalls()
            await calls.setCamera(!calls.isCameraOn())
          })
        }
      />
      {camOn && (
        <CallButton
          icon="camera-flip"
          label="Другая камера"
          title="Фронтальная или тыльная"
          onClick={() => attempt(async () => (await loadRoomCalls()).flipCamera())}
        />
      )}
    </div>
  )
}
