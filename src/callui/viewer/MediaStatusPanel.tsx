import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import { mediaStatusRows, type StatusRow } from '@/callui/viewer/mediaStatusRows'
import type { ReadSource, ReadVideo } from '@/callui/viewer/viewerSource'
import { Button } from '@/look/controls/Button'
import { Select } from '@/look/controls/Field'
import { Facts } from '@/look/controls/Facts'
import { IconButton } from '@/look/controls/IconButton'
import './viewer.css'

const SAMPLE_EVERY_MS = 2000
const MAX_SAMPLES = 120
const FAILED = 'Недоступен – повторим автоматически'
const MEASURED = 'Замер соединения'

interface LoggedSample {
  at: number
  rows: readonly StatusRow[]
}

interface MediaStatusPanelProps {
  readVideo: ReadVideo
  readSource: ReadSource
  onClose: () => void
}

/** What happens to a video and its sound right now, with a log of the last minutes that never leaves this panel. */
export function MediaStatusPanel({ readVideo, readSource, onClose }: MediaStatusPanelProps) {
  const [rows, setRows] = useState<readonly StatusRow[]>([])
  const [log, setLog] = useState<readonly LoggedSample[]>([])
  const [recording, setRecording] = useState(true)
  const [chosen, setChosen] = useState('')
  const earlier = useRef<MediaDiagnosticsSample | null>(null)

  const show = useEffectEvent((sample: MediaDiagnosticsSample | null, failed: boolean) => {
    try {
      const source = readSource()
      const measured = failed ? FAILED : sample ? 'Получен' : 'Нет данных соединения'
      const live = [...mediaStatusRows(readVideo(), source, sample, earlier.current), [MEASURED, measured] as const]
      earlier.current = sample
      setRows(live)
      if (recording) setLog((all) => [...all, { at: Date.now(), rows: live }].slice(-MAX_SAMPLES))
    } catch {
      earlier.current = null
      setRows([[MEASURED, FAILED]])
    }
  })
  const read = useEffectEvent(async () => {
    const { identity, readConnection } = readSource()
    let failed = false
    const sample = await Promise.resolve(readConnection?.()).catch(() => void (failed = true))
    return { sample: sample ?? null, failed, isSame: () => readSource().identity === identity }
  })
  useEffect(() => {
    let open = true
    let running = false
    const take = async () => {
      if (running) return
      running = true
      const { sample, failed, isSame } = await read()
      running = false
      if (open && isSame()) show(sample, failed)
    }
    void take()
    const timer = setInterval(() => void take(), SAMPLE_EVERY_MS)
    return () => {
      open = false
      clearInterval(timer)
    }
  }, [])

  const shown = log.find(({ at }) => String(at) === chosen)?.rows ?? rows
  return (
    <section className="media-status" role="dialog" aria-label="Статус демонстрации">
      <header className="media-status-head">
        <h3>Статус медиа</h3>
        <IconButton icon="close" label="Закрыть статус" onClick={onClose} />
      </header>
      <div className="media-status-body">
        <p className="media-status-note">
          Замеры каждые 2 с. Пакеты и дорожка не подтверждают слышимость звука. Полная задержка от захвата до экрана
          недоступна.
        </p>
        <div className="media-status-log">
          <p>
            Локальная запись: {recording ? 'включена' : 'пауза'} · {log.length} / {MAX_SAMPLES} замеров
          </p>
          <Button small onClick={() => setRecording(!recording)}>
            {recording ? 'Пауза записи' : 'Записывать'}
          </Button>
          <Button
            small
            onClick={() => {
              setLog([])
              setChosen('')
            }}
          >
            Очистить
          </Button>
          <Select
            label="Показать замер"
            aria-label="Замер журнала"
            value={chosen}
            onChange={({ target }) => setChosen(target.value)}
          >
            <option value="">Сейчас</option>
            {log.map(({ at }) => (
              <option key={at} value={at}>
                {new Date(at).toLocaleTimeString()}
              </option>
            ))}
          </Select>
        </div>
        <Facts rows={shown} />
        <p className="media-status-note">Только в памяти до закрытия статуса. Автоматической отправки журнала нет.</p>
      </div>
    </section>
  )
}
