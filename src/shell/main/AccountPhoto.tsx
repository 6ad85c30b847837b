import { type ChangeEvent, useRef, useState } from 'react'
import { errorText } from '@/core/errorText'
import { jidDomain, localPart } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { removeOwnAvatar, setOwnAvatar } from '@/look/avatars/publishPhoto'
import { useAvatarUrl } from '@/look/avatars/useAvatarUrl'
import { Button } from '@/look/controls/Button'

/** The account as the contacts see it, with the ways to change its photo. */
export function AccountPhoto({ account }: { account: string }) {
  const chooser = useRef<HTMLInputElement>(null)
  const [busy, setBusy] = useState(false)
  const [status, setStatus] = useState('')
  const hasPhoto = useAvatarUrl(account) !== null
  const locked = useSession((session) => session.conn !== 'online') || busy

  const run = async (change: Promise<void>, during: string, done: string) => {
    setBusy(true)
    setStatus(during)
    setStatus(await change.then(() => done, errorText))
    setBusy(false)
  }
  const choose = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    target.value = '' // the same file can be chosen again
    if (file) void run(setOwnAvatar(file), 'Сохраняем фото…', 'Фото сохранено')
  }
  return (
    <div className="account-photo">
      <ProfileAvatar name={account} jid={account} size={72} />
      <hgroup>
        <h1>{localPart(account)}</h1>
        <p>{jidDomain(account)}</p>
      </hgroup>
      <div>
        <input
          ref={chooser}
          type="file"
          accept="image/png,image/jpeg,image/webp,image/gif"
          aria-label="Фото профиля"
          hidden
          onChange={choose}
        />
        <Button disabled={locked} onClick={() => chooser.current?.click()}>
          {hasPhoto ? 'Изменить фото' : 'Добавить фото'}
        </Button>
        {hasPhoto && (
          <Button disabled={locked} onClick={() => void run(removeOwnAvatar(), 'Убираем фото…', 'Фото убрано')}>
            Убрать фото
          </Button>
        )}
      </div>
      <p role="status">{status}</p>
    </div>
  )
}
