import { useEffect, useState } from 'react'
import { countOf } from '@/core/countOf'
import { showLocalErrors } from '@/core/log/errorJournal'
import { log } from '@/core/log/logger'
import { shellHas } from '@/core/platform/bridgeTypes'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { logForReport } from '@/settings/reports/reportBody'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { useShellPath } from '@/settings/sections/useShellPath'

export function LogsSection() {
  const [count, setCount] = useState(log.getLength)
  const path = useShellPath('logPath')
  const read = () => setCount(log.getLength())
  useEffect(() => {
    const timer = setInterval(read, 1000)
    return () => clearInterval(timer)
  }, [])
  return (
    <>
      <Card>
        <SettingRow title="Журнал ошибок" hint="Последние ошибки по вкладкам на этом устройстве">
          <Button small onClick={() => showLocalErrors()}>
            Открыть
          </Button>
        </SettingRow>
      </Card>
      <Card title="Подробные логи (для отладки)">
        <p className="settings-note">
          Режим: <b>trace</b> (максимум). В буфере: {countOf(count, 'строка', 'строки', 'строк')}.
          {path && (
            <>
              <br />
              Файл: <code>{path}</code>
            </>
          )}
        </p>
        {shellHas('logOpenFolder') && (
          <SettingRow title="Открыть папку logs" hint="Здесь программа хранит журнал каждого запуска">
            <Button small onClick={() => void log.openLogFolder()}>
              Открыть
            </Button>
          </SettingRow>
        )}
        <SettingRow title="Копировать логи" hint="В буфер обмена (весь буфер)">
          <Button small icon="copy" onClick={() => void log.copyToClipboard()}>
            Копировать
          </Button>
          <SendToDevelopersButton kind="app" title="Общий журнал приложения" getText={logForReport} />
        </SettingRow>
        <SettingRow title="Очистить буфер" hint="Файл на диске не удаляется">
          <Button
            small
            kind="danger"
            onClick={() => {
              log.clear()
              setCount(0)
            }}
          >
            Очистить
          </Button>
        </SettingRow>
        <SettingRow title="Тестовая запись" hint="Проверить что лог пишется">
          <Button
            small
            onClick={() => {
              log.info('settings', 'manual test log entry', { t: Date.now(), lines: log.getLength() })
              read()
            }}
          >
            Записать test
          </Button>
        </SettingRow>
      </Card>
    </>
  )
}
