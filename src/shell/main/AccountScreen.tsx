import { openEncryptionSettings } from '@/chat/openEncryptionSettings'
import { confirmAction } from '@/core/ask/confirm'
import { jidDomain, localPart } from '@/core/jid'
import { Button } from '@/look/controls/Button'
import { PlanetStage } from '@/look/stage/PlanetStage'
import { AccountPhoto } from '@/shell/main/AccountPhoto'
import { useConnectionStatus } from '@/shell/navigation/connectionStatus'
import { logoutXmpp } from '@/xmpp/session/closeSession'

async function logout(): Promise<void> {
  if (await confirmAction('Выйти из аккаунта?', 'Выйти')) await logoutXmpp()
}

const FLIGHTS = { ok: 'steady', offline: 'offline', connecting: 'connecting', human: 'attention' } as const

function AccountPlanet() {
  const { state, update } = useConnectionStatus()
  const flight = state === 'update' ? (`update-${update?.phase ?? 'available'}` as const) : FLIGHTS[state]
  return <PlanetStage flight={flight} downloadPercent={update?.phase === 'downloading' ? update.percent : 0} />
}

/** Who is signed in, the way to the account's keys and texts, and the way out. */
export function AccountScreen({ account }: { account: string }) {
  return (
    <div className="account amid-sky">
      <AccountPlanet />
      <AccountPhoto key={account} account={account} />
      <h1>{localPart(account)}</h1>
      <p>{jidDomain(account)}</p>
      <Button icon="lock" onClick={openEncryptionSettings}>
        Шифрование и перенос истории
      </Button>
      <Button icon="power" onClick={() => void logout()}>
        Выйти
      </Button>
    </div>
  )
}
