/*
 * Renders the watched stream, if there is one, and below it a card for each other member who shows
 * a screen. What is playing or connecting comes from the media state, while size, silence and
 * failure come from the watch's view. Presses go back to the watch, whose changes return as new
 * props.
 */
import type { CabinMediaState } from '@/cabinmedia/state/cabinMediaState'
import { ScreenOwner } from '@/cabinui/watching/ScreenOwner'
import type { ScreenWatch, WatchView } from '@/cabinui/watching/screenWatch'
import { WatchedScreen } from '@/cabinui/watching/WatchedScreen'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { Button } from '@/look/controls/Button'
import { Spinner } from '@/look/controls/Spinner'
import { Icon } from '@/look/icons/Icon'
import './watching.css'

interface ScreenPanelProps {
  room: string
  /** The others who show their screens. */
  sharers: readonly string[]
  /** Of this cabin; null while the state tells of another one. */
  media: CabinMediaState | null
  deafened: boolean
  watch: ScreenWatch
  view: WatchView
}

/** The screens that members show: one is watched, the others wait as cards. */
export function ScreenPanel({ room, sharers, media, deafened, watch, view }: ScreenPanelProps) {
  const stream = media?.stream ?? null
  // A stream that is still there keeps the panel up even when the list of sharers is already
  // empty.
  if (sharers.length === 0 && !stream) return null
  // The watched member loses his card only once his stream has come. With boris and vera showing
  // and boris connecting, both cards stay; when his stream is there, only vera's does.
  const offered = sharers.filter((nick) => !stream || nick !== media?.watchingNick)
  // An expanded view without a stream changes nothing: the cards alone keep their small layout.
  const size = stream ? ` cabin-screens-open${view.expanded ? ' cabin-screens-expanded' : ''}` : ''
  return (
    <section className={`cabin-screens${size}`} aria-label="Демонстрации в каюте">
      {media && stream && (
        <WatchedScreen
          stream={stream}
          owner={media.watchingNick && nameInRoom(room, media.watchingNick)}
          volume={media.volume}
          deafened={deafened}
          watch={watch}
          view={view}
        />
      )}
      {offered.map((nick) => (
        <OfferedScreen
          key={nick}
          nick={nick}
          name={nameInRoom(room, nick)}
          state={media?.connectingNick === nick ? 'connecting' : view.failed === nick ? 'failed' : 'offered'}
          watch={watch}
        />
      ))}
    </section>
  )
}

/**
 * The keys are the states a card can have. The panel looks at connecting first, so a new try hides
 * an earlier failure.
 */
const OFFERS = {
  connecting: { text: 'Подключаем…', label: 'Подключаем экран' },
  failed: { text: 'Повторить подключение', label: 'Повторить подключение экрана' },
  offered: { text: 'Демонстрация экрана', label: 'Открыть экран' },
}

interface OfferedScreenProps {
  nick: string
  name: string
  state: keyof typeof OFFERS
  watch: ScreenWatch
}

function OfferedScreen({ nick, name, state, watch }: OfferedScreenProps) {
  const { text, label } = OFFERS[state]
  // A connecting card can't be pressed again. Its cancel button closes the watch, which also keeps
  // the other present sharers from starting by themselves.
  const connecting = state === 'connecting'
  return (
    <article className="cabin-screen-card">
      <button
        type="button"
        className="cabin-screen-source"
        aria-label={`${label} ${name}`}
        aria-busy={connecting || undefined}
        disabled={connecting}
        onClick={() => void watch.request(nick)}
      >
        {connecting ? <Spinner /> : <Icon name="screen-share" size={24} />}
        {text}
      </button>
      <footer className="cabin-screen-foot">
        <ScreenOwner name={name} />
        {connecting && (
          <Button small kind="plain" onClick={() => void watch.close()}>
            Отменить
          </Button>
        )}
      </footer>
    </article>
  )
}
