import { Card } from '@/look/controls/Card'
import type { ConnectionStatus } from '@/shell/navigation/connectionStatus'
import { LiquidPassportIcon } from '@/shell/navigation/LiquidPassportIcon'
import '@/shell/navigation/navigation.css'

const update = (phase: 'available' | 'downloading' | 'ready', title: string): ConnectionStatus => ({
  state: 'update',
  title,
  update: { phase, percent: 60 },
})

const STATES: ConnectionStatus[] = [
  { state: 'ok', title: 'На связи' },
  { state: 'connecting', title: 'Подключаемся' },
  { state: 'offline', title: 'Нет связи' },
  { state: 'human', title: 'Нужны вы' },
  update('available', 'Обновление'),
  update('downloading', 'Скачивается'),
  update('ready', 'Готово'),
]

/** The passport in the bottom bar, in everything that it can show. */
export const PassportStates = () => (
  <Card title="Паспорт">
    <div className="book-line">
      {STATES.map((status) => (
        <button key={status.title} type="button" className="bottom-bar-tab">
          <span className="bottom-bar-icon">
            <LiquidPassportIcon status={status} />
          </span>
          {status.title}
        </button>
      ))}
    </div>
  </Card>
)
