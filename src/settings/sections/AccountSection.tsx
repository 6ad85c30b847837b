import { openProfileFolder } from '@/core/account/profileFolder'
import { loadProfile, saveAccount } from '@/core/account/savedAccount'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { shellHas } from '@/core/platform/bridgeTypes'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { LogoutButton } from '@/settings/sections/LogoutButton'
import { useShellPath } from '@/settings/sections/useShellPath'

/** Nothing asks before, and few know their password by heart: for a moment one can take it back. */
async function forget(): Promise<void> {
  const { account } = await loadProfile()
  try {
    await saveAccount(null)
  } catch (error) {
    return showToast(`Не вышло удалить: ${userErrorText(error)}`)
  }
  showToast('Сохранённый аккаунт удалён. В следующий раз понадобятся логин и пароль.', {
    action: account ? { label: 'Вернуть', onClick: () => void saveAccount(account).catch(showFailure) } : undefined,
  })
}

export function AccountSection() {
  const account = useSession(({ jid }) => bareJid(jid))
  const online = useSession(({ conn }) => conn === 'online')
  const path = useShellPath('profilePath')
  return (
    <Card title="Учётные записи">
      <SettingRow title="Текущий JID" hint={online ? 'В сети' : 'Не в сети'}>
        <code>{account || '-'}</code>
      </SettingRow>
      {shellHas('profileOpenFolder') && (
        <SettingRow title="Папка профиля" hint="Documents\\TremzorChat – логин, настройки">
          <Button small onClick={openProfileFolder}>
            Открыть
          </Button>
        </SettingRow>
      )}
      {path && (
        <p className="settings-note">
          Файл: <code>{path}</code>
        </p>
      )}
      <SettingRow
        title="Выйти из аккаунта"
        hint="Сворачивает сессию. Пароль останется, если сохранён. Автовход выключится"
      >
        <LogoutButton danger />
      </SettingRow>
      <SettingRow title="Забыть сохранённый пароль" hint="Удалит аккаунт из profile.json">
        <Button small kind="danger" onClick={() => void forget()}>
          Забыть
        </Button>
      </SettingRow>
    </Card>
  )
}
