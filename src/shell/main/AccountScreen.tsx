import { useState } from 'react'
import { SpaceHeadForm } from '@/cabinui/SpaceHeadForm'
import { openEncryptionSettings } from '@/chat/openEncryptionSettings'
import { confirmAction } from '@/core/ask/confirm'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { MOTION_MODES } from '@/core/theme/palettes'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Choice } from '@/look/controls/Choice'
import { Notice } from '@/look/controls/Notice'
import { PlanetStage } from '@/look/stage/PlanetStage'
import { useConnectionStatus } from '@/settings/status/statusStore'
import { describeStatus, statusTitle } from '@/settings/status/statusTexts'
import { AccountPhoto } from '@/shell/main/AccountPhoto'
import { logoutXmpp } from '@/xmpp/session/closeSession'

function LogoutButton() {
  const [leaving, setLeaving] = useState(false) // on a dead line the goodbye takes seconds
  const logout = async () => {
    if (!(await confirmAction('Выйти из аккаунта?', 'Выйти'))) return
    setLeaving(true)
    await logoutXmpp().finally(() => setLeaving(false))
  }
  return (
    <Button icon="power" busy={leaving} onClick={() => void logout()}>
      Выйти
    </Button>
  )
}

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

const MOTIONS = MOTION_MODES.map(({ id, name }) => ({ id, label: name }))

function MotionChoice() {
  const motion = useSettings((settings) => settings.motion)
  const patch = useSettings((settings) => settings.patch)
  return <Choice label="Анимации" options={MOTIONS} value={motion} onChange={(id) => patch({ motion: id })} />
}

/** Who is signed in, the way to the account's keys and texts, and the way out. */
export function AccountScreen() {
  const account = useSession(({ jid }) => bareJid(jid))
  return (
    <div className="account">
      <AccountPlanet />
      <Card>
        <ConnectionNotice />
        <AccountPhoto key={account} account={account} />
        <MotionChoice />
        <div className="account-actions">
          <Button icon="lock" onClick={openEncryptionSettings}>
            Шифрование и перенос истории
          </Button>
          <LogoutButton />
        </div>
        <SpaceHeadForm key={`head of ${account}`} />
      </Card>
    </div>
  )
}
