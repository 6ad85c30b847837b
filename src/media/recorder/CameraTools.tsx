import { IconButton } from '@/look/controls/IconButton'
import { VIDEO_NOTE_MAX_SECONDS } from '@/media/recorder/noteRecording'

interface CameraToolsProps {
  ready: boolean
  flipping: boolean
  torchSupported: boolean
  torchOn: boolean
  mirrored: boolean
  micOn: boolean
  /** The running recording has no sound track that could be heard again. */
  silent: boolean
  recording: boolean
  paused: boolean
  seconds: number
  onFlip: () => void
  onTorch: () => void
  onMirror: () => void
  onMic: () => void
}

function torchLabel(supported: boolean, on: boolean): string {
  if (!supported) return 'Вспышка недоступна у этой камеры'
  return on ? 'Выключить вспышку' : 'Включить вспышку'
}

export function CameraTools(props: CameraToolsProps) {
  const { ready, flipping, torchSupported, torchOn, mirrored, micOn, silent, recording, paused, seconds } = props
  const idle = !ready || flipping
  const state = recording ? (paused ? 'paused' : 'running') : 'idle'
  return (
    <div className="recorder-tools" role="group" aria-label="Управление камерой">
      <IconButton icon="camera-flip" label="Поменять камеру" disabled={idle} onClick={props.onFlip} />
      <IconButton
        icon="flash"
        label={torchLabel(torchSupported, torchOn)}
        aria-pressed={torchOn}
        disabled={idle || !torchSupported}
        onClick={props.onTorch}
      />
      <span className={`recorder-time recorder-time-${state}`} role="timer">
        {seconds}с{!torchSupported && ` / ${VIDEO_NOTE_MAX_SECONDS}с`}
      </span>
      <IconButton
        icon={micOn ? 'mic' : 'mic-off'}
        label={micOn ? 'Выключить микрофон' : 'Включить микрофон'}
        title={
          micOn ? 'Микрофон вкл. Звук из наушников система не отдаёт' : 'Микрофон выкл – музыка в наушниках не глушится'
        }
        disabled={silent}
        onClick={props.onMic}
      />
      <IconButton
        icon="mirror"
        label={mirrored ? 'Не зеркалить превью' : 'Отзеркалить превью'}
        aria-pressed={mirrored}
        disabled={idle}
        onClick={props.onMirror}
      />
    </div>
  )
}
