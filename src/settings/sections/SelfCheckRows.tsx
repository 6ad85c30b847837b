import { useState } from 'react'
import { log } from '@/core/log/logger'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { useBusy } from '@/look/controls/useBusy'
import { SELF_CHECK_MARKS, type SelfCheckRow } from '@/settings/check/checkRow'
import { formatSelfCheck, runSelfCheck } from '@/settings/check/selfCheck'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { CheckLines } from '@/settings/sections/CheckLines'

export function SelfCheckRows() {
  const [running, watch] = useBusy()
  const [rows, setRows] = useState<readonly SelfCheckRow[]>([])
  const check = async () => {
    setRows([])
    try {
      setRows(await runSelfCheck())
    } catch (error) {
      log.warn('settings', 'self-check failed', error)
    }
  }
  return (
    <>
      <SettingRow title="Проверка связи" hint="Сервер, шифрование, TURN, уведомления, микрофон – что именно не так">
        <Button small busy={running} onClick={() => void watch(check())}>
          {running ? 'Проверяю…' : 'Проверить'}
        </Button>
      </SettingRow>
      {rows.length > 0 && (
        <div className="settings-result">
          <CheckLines
            label="Результаты проверки"
            lines={rows.map(({ name, level, detail, advice }) => ({
              level,
              mark: SELF_CHECK_MARKS[level],
              text: (
                <>
                  <b>{name}</b>: {detail}
                </>
              ),
              remark: advice,
            }))}
          />
          <SendToDevelopersButton
            kind="settings"
            title="Проверка связи"
            getText={() => formatSelfCheck(rows)}
            withAppLog
          />
        </div>
      )}
    </>
  )
}
