import { leaveChannel } from '@/domvara/people/leaveChannel'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Button } from '@/look/controls/Button'
import './bar.css'

/** Stands on the other screens while the user is in a channel. */
export function InRoomBar({ onOpen }: { onOpen: () => void }) {
  const { name, others, talks, deafened, plays } = useShuttle((state) => ({
    name: state.channels.find(({ id }) => id === state.channelId)?.name,
    others: state.participants.length - 1,
    talks: state.mic === 'talking',
    deafened: state.deafened,
    plays: state.playback.trackId !== null && !state.playback.paused,
  }))
  if (name === undefined) return null
  const facts = [
    others > 0 ? `ещё ${others}` : 'вы одни',
    ...(talks ? ['вы в эфире'] : []),
    ...(deafened ? ['звук выключен'] : []),
    ...(plays ? ['играет музыка'] : []),
  ]
  return (
    <div className="household-bar" role="status">
      <i className="household-bar-dot" />
      <p>
        <strong>Вы в каюте «{name}»</strong> · {facts.join(' · ')}
      </p>
      <Button small onClick={onOpen}>
        Открыть
      </Button>
      <Button small kind="plain" onClick={leaveChannel}>
        Выйти
      </Button>
    </div>
  )
}
