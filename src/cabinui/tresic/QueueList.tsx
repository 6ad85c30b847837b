import { memo } from 'react'
import type { MusicRoomSnapshot, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { withMusic } from '@/cabinui/tresic/withMusic'
import { Disclosure } from '@/look/controls/Disclosure'
import { IconButton } from '@/look/controls/IconButton'
import { Row } from '@/look/controls/Row'
import { Icon } from '@/look/icons/Icon'
import { formatPlayerTime } from '@/media/players/playbackFormats'
import { isServiceTrack, sanitizeTrackUrl } from '@/music/wire/trackAddress'

function detailOf(track: MusicTrack): string {
  const length = isServiceTrack(track) ? 'Внешняя ссылка' : formatPlayerTime(track.durationMs / 1000)
  return `${track.artist && `${track.artist} · `}${length} · от ${track.by}`
}

interface QueueListProps {
  music: MusicRoomSnapshot
  /** The entry that plays. */
  current: number
  canControl: boolean
}

/** The player around it follows the song four times a second; a long list must not. */
export const QueueList = memo(function QueueList({ music, current, canControl }: QueueListProps) {
  const { state, isDj } = music
  const queue = state?.queue ?? []
  const mark = (index: number) =>
    index === current ? <Icon name={state?.paused ? 'pause' : 'play'} size={18} /> : <span>{index + 1}</span>
  return (
    <Disclosure title={`Очередь · ${queue.length}`}>
      {queue.length === 0 && <p className="ui-hint">Очередь пуста</p>}
      <ol className="tresic-list">
        {queue.map((track, index) => (
          <li key={track.id}>
            <Row
              leading={<span className="tresic-mark">{mark(index)}</span>}
              title={track.title || 'Без названия'}
              detail={detailOf(track)}
              selected={index === current}
              disabled={!canControl || isServiceTrack(track)}
              onClick={() => withMusic(({ controls }) => controls.play(index))}
            >
              {isDj && (
                <>
                  <IconButton
                    icon="arrow-up"
                    size={16}
                    label="Выше"
                    disabled={index === 0}
                    onClick={() => withMusic(({ controls }) => controls.moveTrack(track.id, -1))}
                  />
                  <IconButton
                    icon="arrow-down"
                    size={16}
                    label="Ниже"
                    disabled={index === queue.length - 1}
                    onClick={() => withMusic(({ controls }) => controls.moveTrack(track.id, 1))}
                  />
                  <IconButton
                    icon="trash"
                    size={16}
                    label="Убрать"
                    onClick={() => withMusic(({ controls }) => controls.removeTrack(track.id))}
                  />
                </>
              )}
            </Row>
          </li>
        ))}
      </ol>
    </Disclosure>
  )
})

/** What listeners would like to hear. */
export const WishList = memo(function WishList({ music: { state, isDj } }: { music: MusicRoomSnapshot }) {
  const wishes = state?.wishes ?? []
  return (
    <Disclosure title={`Желания · ${wishes.length}`}>
      {wishes.length === 0 && <p className="ui-hint">Желаний пока нет</p>}
      <ul className="tresic-list">
        {wishes.map(({ id, url, title, by }) => {
          const address = sanitizeTrackUrl(url)
          const name = title || url
          return (
            <li key={id}>
              <Row
                title={
                  /^https?:/i.test(address) ? (
                    <a href={address} target="_blank" rel="noopener noreferrer" referrerPolicy="no-referrer">
                      {name}
                    </a>
                  ) : (
                    name
                  )
                }
                detail={`от ${by}`}
              >
                {isDj && (
                  <IconButton
                    icon="trash"
                    size={16}
                    label="Убрать"
                    onClick={() => withMusic(({ controls }) => controls.removeWish(id))}
                  />
                )}
              </Row>
            </li>
          )
        })}
      </ul>
    </Disclosure>
  )
})
