import { useEffect, useRef, useState } from 'react'
import { appConfig, chosenWebsocketUrl, websocketUrlFor } from '@/core/config'
import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { Field } from '@/look/controls/Field'
import { getLastLogin } from '@/xmpp/client/sessionRuntime'

function saveRelay(typed: string | undefined): void {
  const address = typed?.trim()
  const { passportRelayUrl, patch } = useSettings.getState()
  if (address !== undefined && address !== passportRelayUrl) patch({ passportRelayUrl: address })
}

/** Written once it is left: whatever half an address names would be asked with the passport's token. */
function RelayField() {
  const stored = useSettings((settings) => settings.passportRelayUrl)
  const [typed, setTyped] = useState<string>()
  const pending = useRef<string>(undefined)
  const write = () => {
    saveRelay(pending.current)
    pending.current = undefined
    setTyped(undefined)
  }
  useEffect(() => () => saveRelay(pending.current), []) // the dialog closes
  return (
    <Field
      label="Сервер привязки"
      hint="Через него боты (магазин, VPN) подтверждают привязку и присылают вашу статистику. Пусто – не подключён."
      placeholder="https://…"
      inputMode="url"
      autoComplete="off"
      spellCheck={false}
      value={typed ?? stored}
      onChange={({ target }) => {
        pending.current = target.value
        setTyped(target.value)
      }}
      onBlur={write}
      onKeyDown={(event) => event.key === 'Enter' && write()}
    />
  )
}

const SERVER_FIELDS = [
  ['xmppDomain', 'XMPP домен'],
  ['xmppWsUrl', 'WebSocket URL'],
  ['turnHost', 'TURN host'],
] as const

export function AdvancedSection() {
  const settings = useSettings()
  const login = getLastLogin()
  const domain = login?.domain ?? (settings.xmppDomain || appConfig.domain)
  const address = login?.url ?? websocketUrlFor(domain, chosenWebsocketUrl(settings))
  return (
    <>
      <Card title="Паспорт и боты Telegram">
        <RelayField />
      </Card>
      <Card title="Сервер (перезайти после смены)">
        {SERVER_FIELDS.map(([key, label]) => (
          <Field
            key={key}
            label={label}
            autoComplete="off"
            autoCapitalize="off"
            spellCheck={false}
            value={settings[key]}
            onChange={({ target }) => settings.patch({ [key]: target.value })}
          />
        ))}
        <p className="settings-note">
          Сейчас в сессии: {domain} · {address}
        </p>
      </Card>
    </>
  )
}
