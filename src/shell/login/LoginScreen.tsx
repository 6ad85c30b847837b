import { type ChangeEvent, type FormEvent, useCallback, useEffect, useId, useRef, useState } from 'react'
import { chosenWebsocketUrl, emptyAccount, isLegacyAccount, websocketUrlFor } from '@/core/config'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { PARTLY_LOADED } from '@/core/partMissing'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { bringIntoView } from '@/look/controls/bringIntoView'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { PasswordField } from '@/look/controls/PasswordField'
import { BootSplash } from '@/look/splash/BootSplash'
import { LoginMatter } from '@/look/splash/LoginMatter'
import { setGuestMode } from '@/core/account/guestMode'
import { loadRestSoon } from '@/shell/boot/featuresReady'
import { LoginHelp } from '@/shell/login/LoginHelp'
import { emptyLogin, type LoginState, restoreProfile } from '@/shell/login/restoreProfile'
import { abandonLogin, type LoginForm, submitLogin } from '@/shell/login/submitLogin'
import { WRONG_LOGIN } from '@/xmpp/session/loginFailure'
import './login.css'

/** An automatic sign-in that fails at once would flash the form by. */
const SETTLING_MS = 3000
/** A busy device may need a few seconds for its first look into a database. */
const PROFILE_LATE_MS = 8000
const PROFILE_LATE = __WEB_SHELL__
  ? 'Браузер не отдаёт сохранённый профиль. Закройте браузер полностью и откройте снова.'
  : 'Профиль долго не загружается. Закройте программу и откройте снова.'

function useRestoredLogin() {
  const [state, setState] = useState(emptyLogin)
  const [settling, setSettling] = useState(true)
  const [late, setLate] = useState(false)
  const update = useCallback((change: Partial<LoginState>) => setState((current) => ({ ...current, ...change })), [])
  useEffect(() => {
    let open = true
    const timers = [setTimeout(setSettling, SETTLING_MS, false), setTimeout(setLate, PROFILE_LATE_MS, true)]
    void restoreProfile(
      (change) => open && update(change),
      () => open,
    )
    return () => {
      open = false
      timers.forEach(clearTimeout)
    }
  }, [update])
  return { ...state, settling, late: late && !state.profileLoaded && state.autoLogin === 'none', update }
}

const RUSSIAN = /[а-яё]/i

/** On a touch screen the keyboard would cover the form before anyone asked for it. */
const typesAtOnce = () => matchMedia('(pointer: fine)').matches

const onlySplash = () => /[?&]boot=1(&|$)/.test(location.search)

export function LoginScreen() {
  const { login, password, domain, cutover, profilePath, profileLoaded, autoLogin, settling, late, update } =
    useRestoredLogin()
  const [reveal, setReveal] = useState(false)
  const [typed, setTyped] = useState(false)
  const [help, setHelp] = useState(false)
  const helpId = useId()
  const connecting = useSession((session) => session.conn === 'connecting')
  const error = useSession((session) => session.error)
  const strives = useSession((session) => session.conn === 'reconnecting')
  const chosenAddress = useSettings(chosenWebsocketUrl)

  // Only the user's own try locks the fields: the session's further tries would take them away while he types.
  const [locked, setLocked] = useState(false)

  const passwordField = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (error === WRONG_LOGIN && !locked && typesAtOnce()) passwordField.current?.select()
  }, [error, locked])

  const signsIn = autoLogin === 'running' && error !== PARTLY_LOADED
  const waits = (!profileLoaded && !connecting) || signsIn || (settling && autoLogin === 'over')
  useEffect(() => (waits ? undefined : loadRestSoon()), [waits])
  if (waits && late && !onlySplash())
    return (
      <BootSplash
        brief
        status={PROFILE_LATE}
        action={<Button onClick={() => location.reload()}>Перезапустить</Button>}
      />
    )
  if (waits || onlySplash())
    return <BootSplash brief status={autoLogin === 'running' && !onlySplash() ? 'Входим…' : 'Загрузка профиля…'} />

  const change = (field: keyof LoginForm) => (event: { target: { value: string } }) => {
    // The password is for the login and the domain beside it: another one mustn't show it.
    if (field !== 'password') setReveal(false)
    abandonLogin()
    update({ [field]: event.target.value })
  }
  /** A remembered password can't be read bit by bit either: the first change takes its place. */
  const changePassword = (event: ChangeEvent<HTMLInputElement>) => {
    const { nativeEvent, target } = event
    const remembered = password !== '' && !typed
    const added = nativeEvent instanceof InputEvent ? (nativeEvent.data ?? '') : target.value
    setTyped(true)
    change('password')({ target: { value: remembered ? added : target.value } })
  }
  const enter = () => {
    setReveal(false)
    if (isLegacyAccount(login.trim(), domain.trim())) update({ cutover: true })
    setLocked(true)
    void submitLogin({ login, password, domain }).then(() => setLocked(false))
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    enter()
  }
  /** An address from the settings may lead nowhere, and the settings open only to who is signed in. */
  const strayed = chosenAddress !== '' && websocketUrlFor(domain, chosenAddress) === chosenAddress
  const enterDirectly = () => {
    useSettings.getState().patch({ xmppWsUrl: '' })
    enter()
  }
  const enterAsGuest = () => {
    abandonLogin()
    setGuestMode(true)
  }
  const startAnew = () => {
    const { user, ...empty } = emptyAccount()
    setReveal(false)
    update({ login: user, ...empty })
    useSession.setState({ error: null })
  }

  return (
    <main className="login">
      <LoginMatter />
      {/* The browser's own hints about empty fields wouldn't be in Russian. */}
      <form className="login-card" noValidate onSubmit={submit}>
        <header className="login-head">
          <h1>TREMZOR</h1>
          <button
            type="button"
            className="ui-icon-button"
            title="Вопросы о входе"
            aria-label="Вопросы о входе"
            aria-expanded={help}
            aria-controls={helpId}
            onClick={() => setHelp(!help)}
          >
            <span className="ui-help-mark">?</span>
          </button>
        </header>
        {help && <LoginHelp id={helpId} profilePath={profilePath} />}
        {cutover && (
          <Notice
            label="Переезд в Dezirid"
            title="Семья переехала в Dezirid"
            action={
              <Button disabled={locked} onClick={startAnew}>
                Новый вход в Dezirid
              </Button>
            }
          >
            Для нового пространства нужны новые данные. Старый профиль и история сохраняются на устройстве.
          </Notice>
        )}
        <Field
          label="Логин"
          required
          autoFocus={!login && typesAtOnce()}
          value={login}
          placeholder="ivan"
          autoComplete="username"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          disabled={locked}
          onChange={change('login')}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !password) passwordField.current?.focus()
          }}
        />
        <PasswordField
          label="Пароль"
          required
          ref={passwordField}
          autoFocus={login !== '' && typesAtOnce()}
          value={password}
          reveal={reveal}
          onReveal={setReveal}
          readable={typed || !password}
          disabled={locked}
          onChange={changePassword}
        />
        <Field
          label="Домен сервера"
          required
          value={domain}
          placeholder={DEFAULT_XMPP_DOMAIN}
          inputMode="url"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          disabled={locked}
          onChange={change('domain')}
        />
        <Button
          className="login-enter"
          kind="filled"
          type="submit"
          wide
          busy={connecting}
          disabled={!login || !password}
        >
          {connecting ? 'Подключение…' : 'Войти'}
        </Button>
        <Button className="login-guest" kind="plain" wide onClick={enterAsGuest}>
          Войти без аккаунта
        </Button>
        {error && (
          <div ref={bringIntoView}>
            <Notice
              tone="error"
              action={
                error === PARTLY_LOADED ? (
                  <Button onClick={() => location.reload()}>Перезапустить</Button>
                ) : (
                  strayed && (
                    <Button small disabled={locked} onClick={enterDirectly}>
                      Войти по обычному адресу
                    </Button>
                  )
                )
              }
            >
              {error}
              {error === WRONG_LOGIN && RUSSIAN.test(login) && <p>Логин набран русскими буквами.</p>}
              {error === WRONG_LOGIN && typed && RUSSIAN.test(password) && <p>Пароль набран русскими буквами.</p>}
              {strives && !strayed && <p>Проверьте интернет и домен сервера: {domain}</p>}
              {strayed && <p className="login-address">Вход идёт по адресу из параметров: {chosenAddress}</p>}
            </Notice>
          </div>
        )}
      </form>
    </main>
  )
}
