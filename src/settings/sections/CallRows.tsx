import { useState } from 'react'
import { accountIceServers } from '@/calls/ice/accountServers'
import { runIceDiagnostics } from '@/calls/ice/gatheringTest'
import { CallReportPanel } from '@/callui/window/CallReportPanel'
import { errorText } from '@/core/errorText'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { TextReport } from '@/settings/sections/TextReport'
import { useTextCheck } from '@/settings/sections/useTextCheck'

async function checkNetwork(): Promise<string> {
  try {
    const { verdict, servers, host, srflx, relay, gatheringMs } = await runIceDiagnostics(await accountIceServers())
    return [
      verdict,
      '',
      `Серверы: ${servers.join(', ') || 'нет'}`,
      `Адреса: своя сеть ${host}, внешний ${srflx}, через TURN ${relay} (${gatheringMs} мс)`,
    ].join('\n')
  } catch (error) {
    return `Не получилось проверить: ${errorText(error)}`
  }
}

/** Why the last call went as it did, and whether the next one can. */
export function CallRows() {
  const [reportShown, showReport] = useState(false)
  const network = useTextCheck(checkNetwork)
  return (
    <>
      <SettingRow
        title="Отчёт о последнем звонке"
        hint="Хронология соединения. Если звонок не идёт – скопируйте и пришлите"
      >
        <Button small aria-expanded={reportShown} onClick={() => showReport(!reportShown)}>
          {reportShown ? 'Скрыть' : 'Показать'}
        </Button>
      </SettingRow>
      {reportShown && <CallReportPanel />}
      <SettingRow
        title="Проверка связи для звонка"
        hint="STUN и TURN. Без TURN через мобильный интернет звонок часто не соединяется"
      >
        <Button small busy={network.running} onClick={network.run}>
          Проверить
        </Button>
      </SettingRow>
      {network.text && (
        <TextReport
          text={network.text}
          copy={network.running ? undefined : ['Копировать отчёт', 'Отчёт связи скопирован']}
        />
      )}
    </>
  )
}
