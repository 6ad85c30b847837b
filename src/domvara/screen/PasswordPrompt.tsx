import { useState } from 'react'
import { LineForm } from '@/domvara/screen/LineForm'
import { useView, useViewField } from '@/domvara/screen/screenView'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'

/** A channel lets in whoever knows its password. */
export function PasswordPrompt({ channelId }: { channelId: string }) {
  const { join } = useView()
  const [, setAskedFor] = useViewField('askedFor')
  const [password, setPassword] = useState('')
  return (
    <Card title="Каюта под паролем">
      <LineForm
        label="Пароль"
        type="password"
        autoComplete="off"
        autoFocus
        value={password}
        onChange={setPassword}
        submit="Войти"
        onSubmit={() => join(channelId, password)}
      />
      <Button small kind="plain" onClick={() => setAskedFor(null)}>
        Отмена
      </Button>
    </Card>
  )
}
