import type { FormEvent } from 'react'
import {
  clearChannelPassword,
  isPasswordValid,
  type PasswordDuration,
  setChannelPassword,
} from '@/domvara/channels/channelPassword'
import { useView, useViewField } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Field, Select } from '@/look/controls/Field'
import { useNow } from '@/media/map/useNow'

const PASSWORD_TERMS: Readonly<Record<PasswordDuration, { choice: string; label: string }>> = {
  '1h': { choice: 'Час', label: 'на час' },
  '24h': { choice: 'Сутки', label: 'на сутки' },
  '7d': { choice: 'Неделя', label: 'на неделю' },
}
const TERMS = Object.keys(PASSWORD_TERMS) as PasswordDuration[]

const day = new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' })

function NewPassword() {
  const { report } = useView()
  const [password, setPassword] = useViewField('password')
  const [term, setTerm] = useViewField('passwordTerm')
  const set = (event: FormEvent) => {
    event.preventDefault()
    report(setChannelPassword(password, term), `Пароль поставлен ${PASSWORD_TERMS[term].label}.`, () => setPassword(''))
  }
  return (
    <form className="household-password" onSubmit={set}>
      <Field
        label="Новый пароль"
        hideLabel
        placeholder="Новый пароль"
        type="password"
        autoComplete="new-password"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <Select
        label="Срок"
        hideLabel
        value={term}
        onChange={({ target }) => setTerm(TERMS.find((id) => id === target.value) ?? '1h')}
      >
        {TERMS.map((id) => (
          <option key={id} value={id}>
            {PASSWORD_TERMS[id].choice}
          </option>
        ))}
      </Select>
      <Button type="submit" disabled={password === ''}>
        Поставить
      </Button>
    </form>
  )
}

/** Whether whoever enters this channel must know a word. */
export function ChannelPasswordCard() {
  const { report } = useView()
  const record = useShuttle(({ passwords, channelId }) => (channelId === null ? undefined : passwords.get(channelId)))
  const now = useNow()
  return (
    <Card title="Пароль каюты">
      {record && isPasswordValid(record, now) ? (
        <>
          <p>
            Действует до {day.format(record.expiresAt)}, поставил {record.setBy}.
          </p>
          <Button small onClick={() => report(clearChannelPassword(), 'Пароль снят.')}>
            Снять пароль
          </Button>
        </>
      ) : (
        <NewPassword />
      )}
      <p className="ui-hint">
        Пароль хранится как хеш с солью и расходится по устройствам семьи. Проверяет его устройство того, кто входит;
        сервер шаттла пока не проверяет. Кого позвали через «Позвать», входит без пароля.
      </p>
    </Card>
  )
}
