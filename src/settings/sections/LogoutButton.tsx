import { useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { countOf, wordFor } from '@/core/countOf'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { unsentFileCount } from '@/media/outbox/fileOutbox'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { logoutXmpp } from '@/xmpp/session/closeSession'

/**
 * What the user loses: files and recordings leave the device with him. A web page keeps no trace of texts that wait
 * either, where the shells offer to send them again.
 */
function lostMessages(): string {
  const texts = detectPlatform() === 'web' ? (activeTextOutbox()?.countInAllTabs() ?? 0) : 0
  const count = texts + unsentFileCount()
  if (count === 0) return ''
  const messages = countOf(count, 'сообщение', 'сообщения', 'сообщений')
  return `Ещё не отправлено: ${messages}. После выхода ${wordFor(count, 'оно пропадёт', 'они пропадут', 'они пропадут')}. `
}

export function LogoutButton({ danger = false }: { danger?: boolean }) {
  const [leaving, setLeaving] = useState(false) // on a dead connection the goodbye takes seconds
  const logout = async () => {
    const lost = lostMessages()
    if (!(await confirmAction(`${lost}Выйти из аккаунта?`, 'Выйти', { danger: lost !== '' }))) return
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
