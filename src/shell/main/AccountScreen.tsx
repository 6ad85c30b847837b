import { SpaceHeadForm } from '@/cabinui/SpaceHeadForm'
import { openEncryptionSettings } from '@/chat/openEncryptionSettings'
import { bareJid, jidDomain, localPart } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Notice } from '@/look/controls/Notice'
import { PlanetStage } from '@/look/stage/PlanetStage'
import { IdentityCard } from '@/passport/card/IdentityCard'
import { QualityNote } from '@/passport/card/QualityNote'
import { TelegramBinding } from '@/passport/card/TelegramBinding'
import { LogoutButton } from '@/settings/sections/LogoutButton'
import { useConnectionStatus } from '@/settings/status/statusStore'
import { describeStatus, statusTitle } from '@/settings/status/statusTexts'

/** Says in words what the planet shows. */
function ConnectionNotice() {
  const status = useConnectionStatus()
  if (status.state === 'ok') return null
  return (
    <Notice tone={status.state === 'update' ? 'info' : 'warn'} title={statusTitle(status)}>
      {describeStatus(status)}
    </Notice>
  )
}

const FLIGHTS = { ok: 'steady', offline: 'offline', connecting: 'connecting', human: 'attention' } as const

function AccountPlanet() {
  const { state, update } = useConnectionStatus()
  const flight = state === 'update' ? (`update-${update?.phase ?? 'available'}` as const) : FLIGHTS[state]
  return <PlanetStage flight={flight} downloadPercent={update?.phase === 'downloading' ? update.percent : 0} />
}

/** Who is signed in, the way to the account's keys and texts, and the way out. */
export function AccountScreen() {
  const account = useSession(({ jid }) => bareJid(jid))
  return (
    <div className="account">
      <AccountPlanet />
      <Card>
        <ConnectionNotice />
        <IdentityCard displayName={localPart(account)} domain={jidDomain(account) ?? ''} jid={account} />
        <TelegramBinding key={`telegram of ${account}`} />
        <div className="account-actions">
          <Button icon="settings-gear" onClick={() => useSettings.getState().setOpen(true)}>
            Параметры
          </Button>
          <Button icon="lock" onClick={openEncryptionSettings}>
            Шифрование и перенос истории
          </Button>
          <LogoutButton />
        </div>
        <SpaceHeadForm key={`head of ${account}`} />
        <QualityNote />
      </Card>
    </div>
  )
}
