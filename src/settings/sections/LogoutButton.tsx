import { useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { logoutXmpp } from '@/xmpp/session/closeSession'

export function LogoutButton({ danger = false }: { danger?: boolean }) {
  const [leaving, setLeaving] = useState(false) // on a dead line the goodbye takes seconds
  const logout = async () => {
    if (!(await confirmAction('Выйти из аккаунта?', 'Выйти'))) return
    setLeaving(true)
    useSettings.getState().setOpen(false) // it would spring up again over the next account
    await logoutXmpp().finally(() => setLeaving(false))
  }
  return (
    <Button
      small={danger}
      kind={danger ? 'danger' : 'quiet'}
      icon={danger ? undefined : 'power'}
      busy={leaving}
      onClick={() => void logout()}
    >
      Выйти
    </Button>
  )
}
