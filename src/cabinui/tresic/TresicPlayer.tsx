import { useState } from 'react'
import type { MusicRoomSnapshot, UploadEntry } from '@/cabins/musicRoomSnapshot'
import { AddMusic } from '@/cabinui/tresic/AddMusic'
import { AskForMusic, HandOver } from '@/cabinui/tresic/HandoverRequests'
import { NowPlaying } from '@/cabinui/tresic/NowPlaying'
import { playerView } from '@/cabinui/tresic/playerView'
import { RecognizedSong } from '@/cabinui/tresic/RecognizedSong'
import { SoundSource } from '@/cabinui/tresic/SoundSource'
import { QueueList, WishList } from '@/cabinui/tresic/QueueList'
import { useMusicHead, withMusic } from '@/cabinui/tresic/withMusic'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Slider } from '@/look/controls/Slider'
import { Icon } from '@/look/icons/Icon'
import { DANCE_STYLE_LABELS, type DanceStyle } from '@/music/tags/danceStyle'
import './tresic.css'

interface TresicPlayerProps {
  music: MusicRoomSnapshot
  /** The cabin that the user's voice is in, when he sees it. */
  room: string | null
  /** What the figures behind the cabin dance. */
  danceStyle?: DanceStyle
}

/** Everything about the shared music of a cabin. */
export function TresicPlayer({ music, room, danceStyle }: TresicPlayerProps) {
  const head = useMusicHead(music)
  const [linkOpen, setLinkOpen] = useState(false)
  const view = playerView(music, head)
  const { hostNick, canControl } = view
  const { state, isDj, voice, musicRoom, musicVolume, uploads, nowPlaying } = music
  const queue = state?.queue ?? []
  const isHere = room !== null && (musicRoom === null || musicRoom === room)
  const canClaim = !canControl && (queue.length > 0 || (isHere && voice === 'on'))

  const resume = () => {
    if (nowPlaying) withMusic(({ controls }) => controls.resume())
    else if (queue.length > 0) withMusic(({ controls }) => controls.play(0))
    else setLinkOpen(true)
  }
  const claim = () =>
    withMusic(async ({ controls }) => {
      await controls.claim()
      showToast('TREsic у вас: добавьте музыку')
    })
  return (
    <div className="tresic-player">
      <RecognizedSong room={room ?? music.room} />
      {danceStyle && <p className="ui-hint">Танец по звуку · {DANCE_STYLE_LABELS[danceStyle]}</p>}
      <NowPlaying music={music} view={view} />
      {canControl && (nowPlaying || queue.length > 0) && (
        <div className="tresic-transport">
          <IconButton
            icon="skip-prev"
            label="Предыдущая"
            data-each-press
            onClick={() => withMusic(({ controls }) => controls.previous())}
          />
          {nowPlaying && !state?.paused ? (
            <IconButton
              icon="pause"
              size={26}
              label="Пауза"
              onClick={() => withMusic(({ controls }) => controls.pause())}
            />
          ) : (
            <IconButton icon="play" size={26} label="Играть" onClick={resume} />
          )}
          <IconButton
            icon="skip-next"
            label="Следующая"
            data-each-press
            onClick={() => withMusic(({ controls }) => controls.next())}
          />
        </div>
      )}
      {canClaim && (
        <Button wide kind={queue.length > 0 ? 'filled' : 'quiet'} icon="tre-dj" onClick={claim}>
          Взять управление
        </Button>
      )}
      <AddMusic proposing={hostNick !== ''} linkOpen={linkOpen} onLinkOpen={setLinkOpen} />
      {room !== null && <SoundSource room={room} voiceOn={voice === 'on'} allowStart={isDj && isHere} />}
      {isHere && hostNick && voice === 'on' && <AskForMusic music={music} />}
      {isDj && <HandOver music={music} />}
      <label className="tresic-volume">
        <span>Громкость у меня</span>
        <Slider
          label="Громкость TREsic у меня"
          min={0}
          max={100}
          value={Math.round(musicVolume * 100)}
          onChange={(value) => withMusic(async (engine) => engine.setMusicVolume(value / 100))}
        />
      </label>
      {uploads.length > 0 && (
        <ul className="tresic-uploads">
          {uploads.map((entry) => (
            <Upload key={entry.id} entry={entry} />
          ))}
        </ul>
      )}
      <QueueList music={music} current={head?.index ?? -1} canControl={canControl} />
      <WishList music={music} />
    </div>
  )
}

const PHASES = { decode: 'разбираем', upload: 'отправляем на сервер', done: 'готово', error: '' }

const Upload = ({ entry: { name, phase, error } }: { entry: UploadEntry }) => (
  <li className={phase === 'error' ? 'tresic-failed' : undefined}>
    <Icon name={phase === 'error' ? 'warning' : phase === 'done' ? 'check' : 'file'} size={18} />
    <span>{name}</span>
    <span role="status">{error ?? PHASES[phase]}</span>
  </li>
)
