import { type KeyboardEvent, useEffect, useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { useDrag } from '@/core/mobile/useDrag'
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
  const drag = useDrag({
    begin({ currentTarget, pointerId }) {
      if (!ready) return undefined
      currentTarget.setPointerCapture(pointerId)
      return { photo, frame: currentTarget.getBoundingClientRect().width, crop }
    },
    move: ({ x, y }, start) => setCrop(dragCrop(start.crop, start.photo, start.frame, x, y)),
    putBack: (start) => setCrop(start.crop),
  })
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
        {...drag}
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
