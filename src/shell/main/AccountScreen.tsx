import { openEncryptionSettings } from '@/chat/openEncryptionSettings'
import { confirmAction } from '@/core/ask/confirm'
import { jidDomain, localPart } from '@/core/jid'
import { Button } from '@/look/controls/Button'
import { AccountPhoto } from '@/shell/main/AccountPhoto'
import { logoutXmpp } from '@/xmpp/session/closeSession'

async function logout(): Promise<void> {
  if (await confirmAction('Выйти из аккаунта?', 'Выйти')) await logoutXmpp()
}

/** Who is signed in, the way to the account's keys and texts, and the way out. */
export function AccountScreen({ account }: { account: string }) {
  return (
    <div className="account amid-sky">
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
