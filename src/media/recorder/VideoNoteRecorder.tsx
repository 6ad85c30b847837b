import { useEffect, useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import { CameraTools } from '@/media/recorder/CameraTools'
import { createNoteCamera } from '@/media/recorder/noteCamera'
import { createNoteRecording } from '@/media/recorder/noteRecording'
import { NoteStage } from '@/media/recorder/NoteStage'
import './recorder.css'

interface RecorderProps {
  /** Who gets the note, whatever chat is open behind the recorder by now. */
  recipient?: string
  onClose: () => void
  onRecorded: (note: Blob) => void
}

/** Records a short round video message. Every opening starts afresh. */
export function VideoNoteRecorder({ recipient, onClose, onRecorded }: RecorderProps) {
  const [camera] = useState(createNoteCamera)
  const [recording] = useState(createNoteRecording)
  const { phase, torchSupported, torchOn, mirrored, micOn, micOpening, error } = camera.store()
  const note = recording.store()
  const started = note.phase !== 'idle'
  const paused = note.phase === 'paused'
  const flip = () => void camera.flipNoteCamera(started)

  useEffect(() => {
    void camera.openVideoNoteCamera()
    return function teardownNoteRecorder() {
      recording.discard()
      camera.close()
    }
  }, [camera, recording])

  /** Any way out may be a slip, and what was said can't be picked again. */
  const leave = async () => {
    if (started && note.phase !== 'ending') {
      if (note.phase === 'running') recording.togglePause()
      if (!(await confirmAction('Запись не отправлена и пропадёт.', 'Удалить запись', { danger: true }))) return
    }
    onClose()
  }

  return (
    <Dialog
      title={
        <span className="recorder-title">
          <Icon name="poop" />
          Кака
          {recipient && <span className="ui-cut recorder-recipient">{recipient}</span>}
        </span>
      }
      label="Кака"
      keepOnStrayPress={started}
      onClose={() => void leave()}
      actions={
        <div className="recorder-actions">
          {/* One button after the other in one place: the focus stays there. */}
          {started ? (
            <Button
              icon={paused ? 'play' : 'pause'}
              title="Пауза не обрывает запись – продолжится тем же файлом"
              disabled={note.phase === 'ending'}
              onClick={recording.togglePause}
            >
              {paused ? 'Продолжить' : 'Пауза'}
            </Button>
          ) : (
            <Button
              kind="filled"
              disabled={phase !== 'ready' || micOpening}
              onClick={() => recording.startNoteRecording(camera.stream(), onRecorded)}
            >
              Запись
            </Button>
          )}
          {/* The second press of a double click on the button before must not send a note of no length. */}
          {started && (
            <Button
              kind="filled"
              icon="stop"
              disabled={note.phase === 'ending' || (note.seconds === 0 && !note.error)}
              onClick={recording.stopAndSendNote}
            >
              Отправить
            </Button>
          )}
          <Button kind="plain" onClick={() => void leave()}>
            Отмена
          </Button>
        </div>
      }
    >
      <NoteStage camera={camera} onFlip={flip} error={note.error ?? error} />
      {phase !== 'failed' && (
        <CameraTools
          ready={phase !== 'opening'}
          flipping={phase === 'switching'}
          torchSupported={torchSupported}
          torchOn={torchOn}
          mirrored={mirrored}
          micOn={micOn}
          silent={started && !camera.hasSound()}
          recording={started}
          paused={paused}
          seconds={note.seconds}
          onFlip={flip}
          onTorch={() => void camera.toggleTorch()}
          onMirror={camera.toggleMirror}
          onMic={() => camera.toggleNoteMicrophone(started)}
        />
      )}
    </Dialog>
  )
}
