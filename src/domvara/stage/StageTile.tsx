import { useEffect, useRef } from 'react'
import { useModuleContext } from '@/core/host/hostAdapter'
import { setPersonSettings } from '@/domvara/people/personSettings'
import { useView } from '@/domvara/screen/screenView'
import { firstLetter } from '@/domvara/screen/shownWords'
import { useShuttle, useShuttleMedia } from '@/domvara/screen/useShuttle'
import { pointAt } from '@/domvara/signs/pointerMarks'
import type { Tile } from '@/domvara/stage/buildTiles'
import { PointerLayer } from '@/domvara/stage/PointerLayer'
import { VideoTile } from '@/domvara/stage/VideoTile'
import { setWatching, setWatchVolume, stopShuttleScreen } from '@/domvara/voice/captures'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Slider } from '@/look/controls/Slider'
import { bringIntoView } from '@/look/controls/bringIntoView'

const KIND_WORDS = { screen: 'экран', camera: 'камера', avatar: 'без видео' } as const

interface StageTileProps {
  tile: Tile
  large: boolean
  /** Another tile is enlarged. */
  aside: boolean
  pointing: boolean
  onEnlarge: (on: boolean) => void
  onPointing: (on: boolean) => void
}

/** A screen or camera of somebody else that this device doesn't receive. */
function Unwatched({ tile, onWatch }: { tile: Tile; onWatch: () => void }) {
  const { kind, name, feed } = tile
  return kind === 'screen' ? (
    <div className="household-unseen">
      <p>{name} показывает экран</p>
      <Button small onClick={onWatch}>
        Смотреть
      </Button>
    </div>
  ) : (
    <div className="household-unseen">
      <p>Видео {name} отключено вами</p>
      <Button small onClick={() => feed && setPersonSettings(feed.peerId, { videoOff: false })}>
        Включить видео
      </Button>
    </div>
  )
}

function WatchVolume({ peerId, name }: { peerId: string; name: string }) {
  const volume = useShuttle(({ screenVolume }) => screenVolume.get(peerId) ?? 100)
  return (
    <div className="household-watch-volume">
      <small>Звук трансляции · {volume}%</small>
      <Slider
        label={`Звук трансляции: ${name}`}
        min={0}
        max={200}
        step={5}
        value={volume}
        onChange={(percent) => setWatchVolume(peerId, percent)}
      />
    </div>
  )
}

/** One camera, screen or person of the stage. */
export function StageTile({ tile, large, aside, pointing, onEnlarge, onPointing }: StageTileProps) {
  const { report } = useView()
  const { navigate } = useModuleContext()
  const frame = useRef<HTMLDivElement>(null)
  const video = useRef<HTMLVideoElement>(null)
  // It becomes the first one, which on a phone may be several screens above.
  useEffect(() => {
    if (large) bringIntoView(frame.current)
  }, [large])
  const { person, name, kind, feed } = tile
  const peerId = person?.peerId ?? feed?.peerId ?? ''
  const { connected, speaks, micOn, watchers } = useShuttleMedia((media) => ({
    connected: media.connected,
    speaks: media.speaking.includes(peerId),
    micOn: media.peers.get(peerId)?.micOn,
    watchers: media.watchers.get(peerId),
  }))
  const pointers = useShuttle((state) => state.pointers)
  const isOwn = person?.self ?? feed?.local ?? false
  const isUnwatched = feed !== undefined && !feed.local && !feed.watching
  const stream = isUnwatched ? null : tile.stream
  const watchesOther = kind === 'screen' && feed !== undefined && !feed.local && feed.watching
  const isSilent = kind !== 'screen' && !(person && (micOn ?? person.onAir))
  const canFloat = document.pictureInPictureEnabled

  const picture = () => {
    if (kind === 'avatar')
      return (
        <span className="household-letter household-letter-large" aria-hidden="true">
          {firstLetter(name)}
        </span>
      )
    if (isUnwatched)
      return (
        <Unwatched
          tile={tile}
          onWatch={() => {
            setWatching(peerId, true)
            onEnlarge(true)
          }}
        />
      )
    if (!stream) return <p className="household-unseen">Подключаем видео…</p>
    return (
      <>
        <VideoTile
          video={video}
          stream={stream}
          mirrored={tile.mirrored}
          muted
          label={`${name}: ${KIND_WORDS[kind]}`}
        />
        {kind === 'screen' && person && (
          <PointerLayer
            video={video}
            marks={pointers.filter(({ owner }) => owner === peerId)}
            active={pointing}
            onPoint={(x, y) => report(pointAt(peerId, x, y))}
          />
        )}
      </>
    )
  }

  return (
    <div
      ref={frame}
      role="group"
      aria-label={`${name}: ${KIND_WORDS[kind]}`}
      className={`household-tile${large ? ' household-tile-large' : ''}${speaks ? ' household-tile-speaking' : ''}`}
    >
      <div className="household-picture">{picture()}</div>
      <div className="household-tile-buttons">
        {kind !== 'avatar' && (
          <IconButton
            icon={large ? 'close' : 'search'}
            size={18}
            label={large ? 'Меньше' : 'Крупно'}
            onClick={() => onEnlarge(!large)}
          />
        )}
        {stream && (
          <IconButton
            icon="fullscreen"
            size={18}
            label="Во весь экран"
            onClick={() => void frame.current?.requestFullscreen().catch(() => {})}
          />
        )}
        {stream && canFloat && (
          <IconButton
            icon="window"
            size={18}
            label="Поверх окон"
            onClick={() => void video.current?.requestPictureInPicture().catch(() => {})}
          />
        )}
        {kind === 'screen' && stream && connected && (
          <IconButton
            icon="pin"
            size={18}
            label={pointing ? 'Убрать указку' : 'Указка'}
            aria-pressed={pointing}
            onClick={() => onPointing(!pointing)}
          />
        )}
        {watchesOther && (
          <>
            <IconButton
              icon="link"
              size={18}
              label="Перейти в Link"
              title="Link – пока только показ экрана, управления нет"
              onClick={() => navigate('link')}
            />
            <IconButton
              icon="screen-stop"
              size={18}
              label="Не смотреть"
              onClick={() => {
                setWatching(peerId, false)
                if (large) onEnlarge(false)
              }}
            />
          </>
        )}
        {kind === 'screen' && isOwn && (
          <IconButton icon="screen-stop" size={18} label="Остановить" onClick={stopShuttleScreen} />
        )}
      </div>
      <div className="household-caption">
        <span>
          {name}
          {isOwn && ' (вы)'}
          {kind === 'screen' && ' · экран'}
        </span>
        {isSilent && <small title="Микрофон выключен">без звука</small>}
        {kind === 'screen' && isOwn && connected && (
          <small>{watchers?.length ? `Смотрят: ${watchers.join(', ')}` : 'Пока никто не смотрит'}</small>
        )}
      </div>
      {watchesOther && feed.hasAudio && !aside && <WatchVolume peerId={peerId} name={name} />}
    </div>
  )
}
