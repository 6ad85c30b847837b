/*
 * Lines up the passport icon in seven fixed states, inside the button classes of the bottom bar,
 * whose stylesheet is imported for that. Two small builders fill in the status objects.
 */
import { Card } from '@/look/controls/Card'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import { LiquidPassportIcon } from '@/shell/navigation/LiquidPassportIcon'
import '@/shell/navigation/navigation.css'

/**
 * Takes just the two status fields used here, so the samples need not fill in the rest.
 */
type State = Pick<ConnectionStatus, 'state' | 'update'> & { title: string }

const state = (name: ConnectionStatus['state'], title: string): State => ({ state: name, title, update: null })
/**
 * An update carries details that the plain states leave null. The percent is 60 in all three
 * phases.
 */
const update = (phase: 'available' | 'downloading' | 'ready', title: string): State => ({
  state: 'update',
  title,
  update: { phase, percent: 60, version: '1', web: false },
})

/**
 * The titles also serve as React keys, so they must differ.
 */
const STATES: State[] = [
  state('ok', 'На связи'),
  state('connecting', 'Подключаемся'),
  state('offline', 'Нет связи'),
  state('human', 'Нужны вы'),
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
