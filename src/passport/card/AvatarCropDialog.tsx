import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { userErrorText } from '@/core/errorText'
import {
  type AvatarCrop,
  cropSquare,
  type LoadedPhoto,
  loadPhotoFile,
  normalizeAvatarCrop,
} from '@/look/avatars/photoCrop'
import { Button } from '@/look/controls/Button'
import { Slider } from '@/look/controls/Slider'
import { Dialog } from '@/look/dialogs/Dialog'
import { dragCrop, stepCrop } from '@/passport/card/moveCrop'

interface CropDialogProps {
  file: File
  busy: boolean
  canSave: boolean
  status: string
  onSave: (crop: AvatarCrop) => void
  onClose: () => void
}

const WHOLE = normalizeAvatarCrop()

/** The picture as it must lie for the crop to fill the frame. */
function placeOf({ width, height }: LoadedPhoto, crop: AvatarCrop) {
  const { sx, sy, size } = cropSquare(width, height, crop)
  const share = (length: number) => `${(length / size) * 100}%`
  return { width: share(width), height: share(height), left: share(-sx), top: share(-sy) }
}

/** Which square of a photo the contacts see. */
export function AvatarCropDialog({ file, busy, canSave, status, onSave, onClose }: CropDialogProps) {
  const [photo, setPhoto] = useState<LoadedPhoto>()
  const [failure, setFailure] = useState('')
  const [crop, setCrop] = useState(WHOLE)
  const drag = useRef<{ pointer: number; x: number; y: number; frame: number; crop: AvatarCrop }>(undefined)

  useEffect(() => {
    const loading = new AbortController()
    let loaded: LoadedPhoto | undefined
    loadPhotoFile(file, loading.signal).then(
      (opened) => {
        if (loading.signal.aborted) return opened.dispose()
        loaded = opened
        setPhoto(opened)
      },
      (error: unknown) => {
        if (!loading.signal.aborted) setFailure(userErrorText(error, 'Не удалось открыть фото.'))
      },
    )
    return () => {
      loading.abort()
      loaded?.dispose()
    }
  }, [file])

  const ready = photo !== undefined && !busy
  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    if (!ready || drag.current || event.button !== 0) return
    const frame = event.currentTarget
    frame.setPointerCapture(event.pointerId)
    const { clientX: x, clientY: y, pointerId: pointer } = event
    drag.current = { pointer, x, y, frame: frame.getBoundingClientRect().width, crop }
  }
  const onPointerMove = (event: PointerEvent) => {
    const start = drag.current
    if (!photo || start?.pointer !== event.pointerId) return
    setCrop(dragCrop(start.crop, photo, start.frame, event.clientX - start.x, event.clientY - start.y))
  }
  const endDrag = () => {
    drag.current = undefined
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const next = ready ? stepCrop(crop, event.key, event.shiftKey) : undefined
    if (!next) return
    event.preventDefault()
    setCrop(next)
  }

  return (
    <Dialog
      title="Фото профиля"
      closeLabel="Закрыть кадрирование"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{busy ? 'Закрыть' : 'Отмена'}</Button>
          <Button kind="filled" busy={busy} disabled={!ready || !canSave} onClick={() => onSave(crop)}>
            {busy ? 'Сохраняем…' : 'Сохранить фото'}
          </Button>
        </>
      }
    >
      <p>Подвиньте фото и выберите масштаб.</p>
      <div
        className="passport-crop"
        role="application"
        aria-label="Кадр фото. Перемещайте фото мышью, пальцем или стрелками."
        tabIndex={ready ? 0 : -1}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={endDrag}
        onPointerCancel={endDrag}
        onLostPointerCapture={endDrag}
        onKeyDown={onKeyDown}
      >
        {photo ? (
          <img src={photo.url} alt="Предпросмотр аватара" draggable={false} style={placeOf(photo, crop)} />
        ) : (
          <p role="status">{failure || 'Открываем фото…'}</p>
        )}
      </div>
      <label className="passport-zoom">
        <span>Масштаб</span>
        <Slider
          label="Масштаб фото"
          min={1}
          max={4}
          step={0.01}
          disabled={!ready}
          value={crop.zoom}
          onChange={(zoom) => setCrop(normalizeAvatarCrop({ ...crop, zoom }))}
        />
        <output>{Math.round(crop.zoom * 100)}%</output>
      </label>
      <Button small kind="plain" disabled={!ready} onClick={() => setCrop(WHOLE)}>
        По центру и без увеличения
      </Button>
      <p role="status">{status || (canSave ? '' : 'Для сохранения подключитесь к своему аккаунту.')}</p>
    </Dialog>
  )
}
