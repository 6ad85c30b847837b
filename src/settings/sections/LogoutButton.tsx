import { useState } from 'react'
import { isProfileAwaited } from '@/core/account/savedAccount'
import { confirmAction } from '@/core/ask/confirm'
import { countOf, wordFor } from '@/core/countOf'
import { bareJid } from '@/core/jid'
import { detectPlatform } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { knownDeviceIds } from '@/crypto/manager/deviceLists'
import { Button } from '@/look/controls/Button'
import { unsentFileCount } from '@/media/outbox/fileOutbox'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { logoutXmpp } from '@/xmpp/session/closeSession'

const messages = (count: number) => countOf(count, 'сообщение', 'сообщения', 'сообщений')

/**
 * What the user loses: files and recordings leave the device with him. A web page keeps no trace of texts that wait
 * either, where the shells offer to send them again. Nobody deletes later what still waits to be deleted.
 */
async function lostMessages(): Promise<string> {
  const queued = activeTextOutbox()?.ofAllTabs() ?? []
  const texts = detectPlatform() === 'web' ? queued.filter(({ change }) => !change).length : 0
  const deletions = queued.filter(({ change }) => change?.kind === 'retract').length
  const count = texts + (await unsentFileCount())
  const lost = wordFor(count, 'оно пропадёт', 'они пропадут', 'они пропадут')
  const stays = wordFor(deletions, 'оно там останется', 'они там останутся', 'они там останутся')
  return [
    count > 0 && `Ещё не отправлено: ${messages(count)}. После выхода ${lost}. `,
    deletions > 0 && `Ещё не удалено у других: ${messages(deletions)}. После выхода ${stays}. `,
  ]
    .filter(Boolean)
    .join('')
}

/** Friends would have to confirm a sold phone for ever. */
function whatIsListed(): string {
  const account = bareJid(useSession.getState().jid)
  return knownDeviceIds(account).length > 1
    ? ' Если отдаёте это устройство, уберите его потом на другом своём: «Паспорт → Параметры → Шифрование».'
    : ''
}

/** A browser has several tabs, and may be somebody else's. */
function whatStays(): string {
  if (detectPlatform() !== 'web') return ''
  const password = isProfileAwaited()
    ? ' Пароль останется в форме входа. На чужом устройстве сначала удалите его: «Параметры → Учётные записи → Забыть».'
    : ''
  return ` Вы выйдете и в других вкладках.${password}`
}

export function LogoutButton({ danger = false }: { danger?: boolean }) {
  const [leaving, setLeaving] = useState(false) // on a dead connection the goodbye takes seconds
  const logout = async () => {
    const lost = await lostMessages()
    const question = `${lost}Выйти из аккаунта?${whatStays()}${whatIsListed()}`
    if (!(await confirmAction(question, 'Выйти', { danger: lost !== '' }))) return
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
