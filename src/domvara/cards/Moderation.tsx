import { useState } from 'react'
import { moderatePeer } from '@/domvara/people/moderatePeer'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Button } from '@/look/controls/Button'
import { Select } from '@/look/controls/Field'

/** Each button, and what is said when its request has gone out. */
const REQUESTS = [
  ['Выключить микрофон', ': микрофон выключен.'],
  ['Выключить звук', ': звук выключен.'],
  ['Отключить', ' отключён от каюты.'],
  ['Убрать из каюты', ' убран из каюты на 5 минут.'],
] as const

export function Moderation({ peerId, name }: { peerId: string; name: string }) {
  const { report } = useView()
  const { channels, channelId } = useShuttle((state) => ({ channels: state.channels, channelId: state.channelId }))
  const [target, setTarget] = useState('')
  const others = channels.filter(({ id }) => id !== channelId)
  return (
    <div className="household-section" role="group" aria-label="Модерация">
      <strong>Для владельца и взрослых</strong>
      <div className="ui-buttons">
        {REQUESTS.map(([words, done]) => (
          <Button key={words} small onClick={() => report(moderatePeer(peerId), name + done)}>
            {words}
          </Button>
        ))}
      </div>
      {others.length > 0 && (
        <div className="household-line">
          <Select
            label="Переместить в каюту"
            hideLabel
            value={target}
            onChange={(event) => setTarget(event.target.value)}
          >
            <option value="">Переместить в каюту…</option>
            {others.map((channel) => (
              <option key={channel.id} value={channel.id}>
                {channel.name}
              </option>
            ))}
          </Select>
          <Button
            disabled={!target}
            onClick={() => report(moderatePeer(peerId, 'move', target), `${name} переходит в другую каюту.`)}
          >
            Переместить
          </Button>
        </div>
      )}
      <p className="ui-hint">Это просьба к его устройству: приложение слушается, сервер пока не проверяет.</p>
    </div>
  )
}
