import { useState } from 'react'
import { shownName } from '@/domvara/screen/shownWords'
import { useShuttle, useShuttleMedia } from '@/domvara/screen/useShuttle'
import { buildTiles } from '@/domvara/stage/buildTiles'
import { StageTile } from '@/domvara/stage/StageTile'
import { cameraStream, screenShareStream } from '@/domvara/voice/captures'
import { Button } from '@/look/controls/Button'
import { Switch } from '@/look/controls/Switch'

/** The cameras and screens of the channel. */
export function StageTiles() {
  const { participants, camera, screen } = useShuttle((state) => ({
    participants: state.participants,
    people: state.people, // names may be the user's own
    // Read here, since another camera changes the stream and nothing else.
    camera: state.cameraOn ? cameraStream() : null,
    screen: state.screenOn ? screenShareStream() : null,
  }))
  const media = useShuttleMedia(({ connected, feeds }) => ({ connected, feeds }))
  const [videoOnly, setVideoOnly] = useState(false)
  const [enlarged, setEnlarged] = useState<string | null>(null)
  const [pointing, setPointing] = useState<string | null>(null)
  const tiles = buildTiles({
    media,
    participants,
    nameOf: shownName,
    camera,
    screen,
    videoOnly,
    enlarged,
  })
  if (tiles.length === 0) return null
  const hasLarge = tiles.some(({ key }) => key === enlarged)
  return (
    <section className="household-stage" aria-label="Камеры и экраны">
      <div className="household-stage-bar">
        <Switch label="Только с видео" checked={videoOnly} onChange={setVideoOnly} />
        {hasLarge && (
          <Button small onClick={() => setEnlarged(null)}>
            Вся сетка
          </Button>
        )}
      </div>
      <div className="household-tiles">
        {tiles.map((tile) => (
          <StageTile
            key={tile.key}
            tile={tile}
            large={tile.key === enlarged}
            aside={hasLarge && tile.key !== enlarged}
            pointing={tile.key === pointing}
            onEnlarge={(on) => setEnlarged(on ? tile.key : null)}
            onPointing={(on) => setPointing(on ? tile.key : null)}
          />
        ))}
      </div>
    </section>
  )
}
