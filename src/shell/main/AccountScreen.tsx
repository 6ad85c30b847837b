import { confirmAction } from '@/core/ask/confirm'
import { jidDomain, localPart } from '@/core/jid'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { logoutXmpp } from '@/xmpp/session/closeSession'

async function logout(): Promise<void> {
  if (await confirmAction('Выйти из аккаунта?', 'Выйти')) await logoutXmpp()
}

/** Who is signed in, and the way out. */
export function AccountScreen({ account }: { account: string }) {
  return (
    <div className="account">
      <div className="account-photo">
        <Icon name="contact" size={48} />
      </div>
      <h1>{localPart(account)}</h1>
      <p>{jidDomain(account)}</p>
      <Button icon="power" onClick={() => void logout()}>
        Выйти
      </Button>
    </div>
  )
}
