import './transfer.css'

export const P2P_TITLE = 'Прямая передача без серверов (P2P)'

const KEEP = [
  'Оставьте Tremzor открытым, не закрывайте приложение и не выключайте экран до 100%.',
  'Держите интернет включённым и старайтесь не переключаться между Wi-Fi и мобильной сетью.',
  'Оба устройства должны быть в сети одновременно, пока идёт передача.',
]
const AVOID = [
  'Не закрывайте вкладку или приложение и не отправляйте телефон в режим сна.',
  'Не удаляйте и не перемещайте файл до окончания передачи.',
]

function Points({ title, points }: { title: string; points: readonly string[] }) {
  return (
    <div>
      <strong>{title}</strong>
      <ul>
        {points.map((point) => (
          <li key={point}>{point}</li>
        ))}
      </ul>
    </div>
  )
}

/** What both people must do for a file that goes directly between their devices. */
export function P2pConditions({ compact }: { compact?: boolean }) {
  return (
    <div className={`p2p-conditions${compact ? ' p2p-compact' : ''}`}>
      <p>
        Файл идёт напрямую с устройства на устройство по зашифрованному каналу и не сохраняется на серверах Tremzor.
      </p>
      <Points title="Что важно во время передачи" points={KEEP} />
      <Points title="Чего не делать" points={AVOID} />
    </div>
  )
}
