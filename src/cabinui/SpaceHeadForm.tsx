/*
 * Shows a notice to a user who is unlocked as head, and a folded password form to others. The
 * unlocked state lives outside React: the form only calls unlockSpaceHead and never switches the
 * view itself. The view changes when onSpaceHeadChange tells and isSpaceHeadUnlocked gives another
 * answer.
 */
import { type FormEvent, useState, useSyncExternalStore } from 'react'
import { masterPasswordProblem, unlockSpaceHead } from '@/cabins/head/headRequests'
import { forgetMasterPassword, isSpaceHeadUnlocked, onSpaceHeadChange } from '@/cabins/head/masterPassword'
import { userErrorText } from '@/core/errorText'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { Notice } from '@/look/controls/Notice'
import { PasswordField } from '@/look/controls/PasswordField'
import './spaceHead.css'

const TITLE = 'Я глава пространства'

/** Who knows the master password may remove any cabin and silence anybody, until he signs out. */
export function SpaceHeadForm() {
  const unlocked = useSyncExternalStore(onSpaceHeadChange, isSpaceHeadUnlocked)
  if (unlocked)
    return (
      <Notice
        icon="shield"
        label={TITLE}
        title={TITLE}
        action={
          <Button small onClick={forgetMasterPassword}>
            Забыть на этот запуск
          </Button>
        }
      >
        Вы глава этого пространства – до выхода из аккаунта. Пока можно удалять каюты, в том числе чужие.
      </Notice>
    )
  return (
    <Disclosure icon="shield" title="Управление пространством">
      <MasterPasswordForm />
    </Disclosure>
  )
}

function MasterPasswordForm() {
  const [password, setPassword] = useState('')
  const [reveal, setReveal] = useState(false)
  const [busy, setBusy] = useState(false)
  // The failure of the last attempt goes before `problem` in the field. With nothing typed,
  // `password && problem` gives '' instead of the problem, so an untouched form doesn't complain.
  const [error, setError] = useState<string | null>(null)
  // Worked out anew from the text at each render; null means that it may be submitted.
  const problem = masterPasswordProblem(password)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (busy || problem) return
    // Empties the field before the wait. `password` in this closure still holds the typed text, so
    // the request below gets it, but after a failure the user types it again.
    setPassword('')
    setReveal(false)
    setBusy(true)
    setError(null)
    try {
      await unlockSpaceHead(password)
    } catch (failure) {
      setError(userErrorText(failure, 'Мастер-пароль не подошёл'))
    }
    // Reached after success and failure alike, since the catch doesn't throw on.
    setBusy(false)
  }
  return (
    <form className="space-head" aria-label={TITLE} onSubmit={(event) => void submit(event)}>
      <h3>{TITLE}</h3>
      <PasswordField
        label="Мастер-пароль"
        hint="Мастер-пароль выдаёт разработчик Тремзора, когда семья покупает пространство. В приложении его нет. Только английские буквы, цифры и символы."
        autoComplete="off"
        disabled={busy}
        error={error ?? (password && problem)}
        reveal={reveal}
        onReveal={setReveal}
        value={password}
        onChange={(event) => {
          setPassword(event.target.value)
          // Typing drops the old failure; otherwise it would go on hiding the `problem` of the new
          // text.
          setError(null)
        }}
      />
      <Button type="submit" busy={busy} disabled={problem !== null}>
        {busy ? 'Проверяем…' : 'Подтвердить'}
      </Button>
    </form>
  )
}
