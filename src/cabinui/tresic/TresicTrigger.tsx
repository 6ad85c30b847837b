import { useEffect, useRef } from 'react'
import { trackLabel } from '@/cabins/list/cabinRows'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { HeadedPopover } from '@/cabinui/screen/HeadedPopover'
import { useRecognition } from '@/cabinui/tresic/RecognizedSong'
import { TresicPlayer } from '@/cabinui/tresic/TresicPlayer'
import { showTresicPanel, useTresicPanel } from '@/cabinui/tresic/tresicPanel'
import { Badge } from '@/look/controls/Badge'
import { IconButton } from '@/look/controls/IconButton'
import type { DanceStyle } from '@/music/tags/danceStyle'

interface TresicTriggerProps {
  cabin: OpenCabin
  /** While somebody dances. */
  danceStyle?: DanceStyle
}

/** The music's button in the cabin. */
export function TresicTrigger({
  cabin: { room, music, musicLive, playsQueue, compact },
  danceStyle,
}: TresicTriggerProps) {
  const button = useRef<HTMLButtonElement>(null)
  const { open } = useTresicPanel()
  useEffect(() => () => showTresicPanel(false), [])
  const { nowPlaying, handoverRequests } = music
  const song = playsQueue && nowPlaying ? trackLabel(nowPlaying.track) : ''
  const recognized = useRecognition(room)
  const heard = recognized?.status === 'matched' ? recognized.title : ''
  const text = musicLive && !compact ? heard || song || 'TREsic' : ''
  return (
    <>
      <IconButton
        ref={button}
        icon="tre-dj"
        className={`tresic-trigger${text && ' tresic-trigger-live'}`}
        label="TREsic"
        title={song ? `TREsic – ${song}` : 'TREsic'}
        aria-expanded={open}
        aria-pressed={musicLive || undefined}
        onClick={() => showTresicPanel(!open)}
      >
        {text && <span className="tresic-trigger-song ui-cut">{text}</span>}
        <Badge count={handoverRequests.length} label="запросов управления" title="Есть запросы управления" />
      </IconButton>
      {open && (
        <HeadedPopover
          wide
          icon="tre-dj"
          title="TREsic"
          closeLabel="Закрыть TREsic"
          anchor={button}
          onClose={() => showTresicPanel(false)}
        >
          <TresicPlayer music={music} room={room} danceStyle={danceStyle} />
        </HeadedPopover>
      )}
    </>
  )
}
