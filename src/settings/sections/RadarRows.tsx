import { useEffect, useState } from 'react'
import { wordFor } from '@/core/countOf'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { useBusy } from '@/look/controls/useBusy'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'
import { getRadarStatus, type RadarProbeResult, type RadarStatus, runRadarProbe } from '@/settings/radar/radar'
import { CheckLines } from '@/settings/sections/CheckLines'

const VERDICTS: Partial<Record<string, string>> = {
  BS_ON: '🔴 Белый список активен (РКН режет заграницу).',
  BS_OFF: '🟢 Заграница открыта.',
  VPN_ACTIVE: '🟡 VPN включен (выключите VPN для чистого замера).',
  NO_NET: '⚪ Нет сети / сигнала.',
  STRANGE: '🟣 Странно: белый мёртв, заграница жива.',
}

function lastMeasurement(status: RadarStatus | null): string {
  const { lastVerdict = '', lastOperator = '', queued = 0 } = status ?? {}
  const verdict = VERDICTS[lastVerdict]
  const found = verdict ? `${verdict} ${lastOperator || 'сеть'}` : 'Замеров ещё не было'
  return found + (queued > 0 ? ` · ⏳ ${queued} отч. ${wordFor(queued, 'ждёт', 'ждут', 'ждут')} сети, дошлём сами` : '')
}

function describeRadar(on: boolean): string {
  if (!on) return 'Выключен. Фоновых замеров нет, кнопка «Замерить» работает.'
  const reports = 'Отчёт уходит при смене статуса и раз в 12 часов.'
  return detectPlatform() === 'web'
    ? `Тихий замер раз в полчаса, пока вкладка открыта: белый список РКН и доступность заграницы. ${reports}`
    : `Тихий замер раз в полчаса в фоне: белый список РКН и доступность зарубежных узлов. ${reports}`
}

function Result({ result }: { result: RadarProbeResult }) {
  const { verdictCode, verdictLabel, operator, targets } = result
  const level = verdictCode === 'BS_OFF' ? 'ok' : verdictCode === 'BS_ON' ? 'bad' : 'warn'
  const mark = { ok: '✓', bad: '✕', warn: '!' }[level]
  return (
    <CheckLines
      label="Замер"
      lines={[
        { level, mark, text: `Вердикт: ${verdictLabel} (${operator})` },
        ...targets.map(({ label, ok, ms, detail }) => ({
          level: ok ? ('ok' as const) : ('bad' as const),
          mark: ok ? '✓' : '✕',
          text: (
            <>
              <code>{label.trim()}</code>: {ok ? 'OK' : 'FAIL'} {ms === undefined ? '' : `${ms}ms `}({detail})
            </>
          ),
        })),
      ]}
    />
  )
}

export function RadarRows() {
  const enabled = useSettings((settings) => settings.radarEnabled)
  const [status, setStatus] = useState<RadarStatus | null>(null)
  const [result, setResult] = useState<RadarProbeResult>()
  const [running, watch] = useBusy()
  const readStatus = async () => {
    const found = await getRadarStatus()
    if (found) setStatus(found)
  }
  useEffect(() => {
    getRadarStatus().then(
      (found) => found && setStatus(found),
      () => {},
    )
  }, [])
  const measure = async () => {
    setResult(undefined)
    try {
      setResult(await runRadarProbe())
      await readStatus()
    } catch (error) {
      showToast(`Ошибка замера: ${userErrorText(error)}`)
    }
  }
  return (
    <>
      <SettingSwitch setting="radarEnabled" label="Радар блокировок (Белый список)" hint={describeRadar(enabled)} />
      <SettingRow title="Последний замер" hint={lastMeasurement(status)}>
        <Button small busy={running} onClick={() => void watch(measure())}>
          {running ? 'Замеряю…' : 'Замерить'}
        </Button>
      </SettingRow>
      {result && <Result result={result} />}
    </>
  )
}
