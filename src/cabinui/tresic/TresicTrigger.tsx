import { useEffect, useRef } from 'react'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { HeadedPopover } from '@/cabinui/screen/HeadedPopover'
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
export function TresicTrigger({ cabin: { room, music, musicLive }, danceStyle }: TresicTriggerProps) {
  const button = useRef<HTMLButtonElement>(null)
  const { open } = useTresicPanel()
  useEffect(() => () => showTresicPanel(false), [])
  const { nowPlaying, handoverRequests } = music
  const song = nowPlaying && [nowPlaying.track.artist, nowPlaying.track.title].filter(Boolean).join(' – ')
  return (
    <>
      <IconButton
        ref={button}
        icon="tre-dj"
        className="tresic-trigger"
        label="TREsic"
        title={song ? `TREsic – ${song}` : 'TREsic'}
        aria-expanded={open}
        aria-pressed={musicLive || undefined}
        onClick={() => showTresicPanel(!open)}
      >
        <Badge count={handoverRequests.length} label="запросов управления" />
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
