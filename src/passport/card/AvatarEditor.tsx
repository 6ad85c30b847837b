import { type ChangeEvent, useEffect, useRef, useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import type { AvatarCrop } from '@/look/avatars/photoCrop'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { removeOwnAvatar, setOwnAvatar } from '@/look/avatars/publishPhoto'
import { useAvatarUrl } from '@/look/avatars/useAvatarUrl'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import { AvatarCropDialog } from '@/passport/card/AvatarCropDialog'

const MAX_BYTES = 5 * 1024 * 1024

/** The photo that the contacts see, and the ways to change it. Give it a `key` of the account. */
export function AvatarEditor({ name, jid }: { name: string; jid: string }) {
  const chooser = useRef<HTMLInputElement>(null)
  /** Raised by whatever makes a running save nobody's business. */
  const attempt = useRef(0)
  const [busy, setBusy] = useState(false)
  const [status, setStatus] = useState('')
  const [file, setFile] = useState<File>()
  const hasPhoto = useAvatarUrl(jid) !== null
  const canEdit = useSession((session) => session.conn === 'online' && jid !== '' && bareJid(session.jid) === jid)
  useEffect(
    () => () => {
      attempt.current++
    },
    [],
  )

  const change = async (photo: File | undefined, crop?: AvatarCrop) => {
    if (busy || !canEdit) return
    if (photo && photo.size > MAX_BYTES) return setStatus('Выберите фото до 5 МБ')
    const own = ++attempt.current
    setBusy(true)
    setStatus(photo ? 'Сохраняем фото…' : 'Убираем фото…')
    let outcome = photo ? 'Фото сохранено' : 'Фото убрано'
    let done = true
    try {
      await (photo ? setOwnAvatar(photo, crop) : removeOwnAvatar())
    } catch (error) {
      done = false
      outcome = userErrorText(error, 'Не удалось изменить фото. Попробуйте ещё раз.')
    }
    if (own !== attempt.current) return
    if (done) setFile(undefined)
    setStatus(outcome)
    setBusy(false)
  }
  const onChoose = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const chosen = target.files?.[0]
    target.value = '' // the same file can be chosen again
    if (!chosen || busy || !canEdit) return
    setStatus('')
    setFile(chosen)
  }
  const locked = busy || !canEdit
  const choose = () => chooser.current?.click()
  return (
    <div className="passport-photo">
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/webp,image/gif"
        aria-label="Файл фото профиля"
        disabled={locked}
        onChange={onChoose}
      />
      <button
        type="button"
        className="passport-photo-button"
        disabled={locked}
        aria-label={hasPhoto ? 'Изменить фото профиля' : 'Загрузить фото профиля'}
        title={
          canEdit ? (hasPhoto ? 'Изменить фото' : 'Добавить фото') : 'Для изменения фото подключитесь к своему аккаунту'
        }
        onClick={choose}
      >
        <ProfileAvatar name={name} jid={jid} size={88} />
        <span className="passport-photo-badge">
          <Icon name="camera" size={16} />
        </span>
      </button>
      <div className="passport-photo-actions">
        <Button small disabled={locked} onClick={choose}>
          {hasPhoto ? 'Изменить' : 'Фото'}
        </Button>
        {hasPhoto && (
          <IconButton
            icon="trash"
            title="Убрать фото"
            label="Убрать фото профиля"
            disabled={locked}
            onClick={() => void change(undefined)}
          />
        )}
      </div>
      {status && !file && <p role="status">{status}</p>}
      {file && (
        <AvatarCropDialog
          key={`${file.name} ${file.lastModified}`}
          file={file}
          busy={busy}
          canSave={canEdit}
          status={status}
          onSave={(crop) => void change(file, crop)}
          onClose={() => setFile(undefined)}
        />
      )}
    </div>
  )
}
