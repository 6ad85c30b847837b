import { type FormEvent, useState } from 'react'
import { saveAccount } from '@/core/account/savedAccount'
import { appConfig, chosenWebsocketUrl, websocketUrlFor } from '@/core/config'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { PasswordField } from '@/look/controls/PasswordField'
import { connectXmpp } from '@/xmpp/session/connect'

export function LoginScreen() {
  const [user, setUser] = useState('')
  const [password, setPassword] = useState('')
  const [domain, setDomain] = useState<string>(appConfig.domain)
  const [reveal, setReveal] = useState(false)
  const [busy, setBusy] = useState(false)
  const error = useSession((session) => session.error)

  async function submit(event: FormEvent) {
    event.preventDefault()
    setBusy(true)
    const settings = useSettings.getState()
    settings.patch({ xmppDomain: domain, xmppWsUrl: websocketUrlFor(domain, chosenWebsocketUrl(settings)) })
    try {
      const online = await connectXmpp({ user, password, domain, verified: false })
      if (online) await saveAccount({ user, password, domain, rememberPassword: true, autoLogin: true })
    } catch {
      // the session store holds the sentence
    } finally {
      setBusy(false)
    }
  }

  return (
    <form className="login" noValidate onSubmit={(event) => void submit(event)}>
      <h1>TREMZOR</h1>
      <Field label="Логин" value={user} autoComplete="username" onChange={(event) => setUser(event.target.value)} />
      <PasswordField
        label="Пароль"
        reveal={reveal}
        onReveal={setReveal}
        value={password}
        autoComplete="current-password"
        onChange={(event) => setPassword(event.target.value)}
      />
      <Field label="Домен сервера" value={domain} onChange={(event) => setDomain(event.target.value)} />
      {error && <Notice tone="error">{error}</Notice>}
      <Button kind="filled" type="submit" wide busy={busy} disabled={!user || !password}>
        Войти
      </Button>
    </form>
  )
}
