import { errorText } from '@/core/errorText'
import { useSettings } from '@/core/settings/settingsStore'
import { listOwnDevices } from '@/crypto/manager/deviceListing'
import { omemo } from '@/crypto/manager/managerState'
import { canEncrypt } from '@/crypto/manager/readiness'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { TextReport } from '@/settings/sections/TextReport'
import { useTextCheck } from '@/settings/sections/useTextCheck'

async function checkKeys(): Promise<string> {
  if (!canEncrypt()) return 'OMEMO не готова. Замок в шапке чата или перезаход. Подробности – в разделе Шифрование.'
  try {
    const { own, others } = await listOwnDevices()
    const ids = others.map(({ deviceId }) => deviceId).join(', ')
    return [
      `это устройство: ${own?.deviceId ?? omemo.deviceId ?? '?'}`,
      `других своих на сервере: ${others.length} (${ids || 'нет'})`,
      'шифровать можно: да',
    ].join('\n')
  } catch (error) {
    return `не вышло: ${errorText(error)}`
  }
}

export function OmemoCheckRow() {
  const { text, running, run } = useTextCheck(checkKeys)
  return (
    <>
      <SettingRow
        title="Проверка OMEMO"
        hint="Это устройство и остальные ваши на сервере. Управление доверием – в Шифровании"
      >
        <Button small busy={running} onClick={run}>
          Проверить
        </Button>
        <Button small onClick={() => useSettings.getState().setSection('encryption')}>
          Шифрование
        </Button>
      </SettingRow>
      {text && <TextReport text={text} copy={running ? undefined : ['Копировать отчёт', 'Отчёт OMEMO скопирован']} />}
    </>
  )
}
