import { useRef, useState } from 'react'
import { BELONGING } from '@/cabins/invites/inviteTrust'
import { CabinMoreMenu } from '@/cabinui/screen/CabinMoreMenu'
import { leaveNoFocus } from '@/cabinui/screen/pushToTalk'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { TresicTrigger } from '@/cabinui/tresic/TresicTrigger'
import { CABIN_VOICE_LIMIT } from '@/core/jid'
import { isEditingField } from '@/core/mobile/keyboard'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import type { DanceStyle } from '@/music/tags/danceStyle'

interface CabinHeaderProps {
  cabin: OpenCabin
  /** While somebody dances. */
  danceStyle?: DanceStyle
  mapShown: boolean
  /** Only those with a camera keep their tiles. */
  facesHidden: boolean
  onBack: () => void
  onFaces: () => void
  onInvite: () => void
  onAccess: () => void
  onMap: () => void
  onJournal: () => void
}

export function CabinHeader({ cabin, danceStyle, mapShown, facesHidden, onBack, onFaces, ...open }: CabinHeaderProps) {
  const { name, voice, music, affiliation, musicLive } = cabin
  const more = useRef<HTMLButtonElement>(null)
  const [moreOpen, setMoreOpen] = useState(false)
  const inVoice = music.members.filter((member) => member.inVoice).length
  return (
    <header className="cabin-head" onMouseDown={(event) => isEditingField() || leaveNoFocus(event)}>
      <IconButton icon="arrow-left" label={voice === 'on' ? 'К списку, разговор идёт' : 'К списку'} onClick={onBack} />
      <div className="cabin-head-name">
        <ScreenTitle>{name}</ScreenTitle>
        <span className="ui-cut">
          {inVoice} / {CABIN_VOICE_LIMIT} в голосе
        </span>
      </div>
      <TresicTrigger cabin={cabin} danceStyle={danceStyle} />
      {musicLive && (
        <IconButton
          icon="eye"
          label="Скрыть аватары"
          title={facesHidden ? 'Показать аватары' : 'Скрыть аватары'}
          aria-pressed={facesHidden}
          onClick={onFaces}
        />
      )}
      <Button
        icon="send"
        className="cabin-head-invite"
        title="Позвать в каюту"
        aria-label="Позвать в каюту"
        disabled={!BELONGING.includes(affiliation)}
        onClick={open.onInvite}
      >
        <span>Позвать</span>
      </Button>
      <IconButton
        ref={more}
        icon="more"
        label="Ещё о каюте"
        aria-expanded={moreOpen}
        aria-pressed={mapShown || undefined}
        onClick={() => setMoreOpen(!moreOpen)}
      />
      {moreOpen && (
        <CabinMoreMenu
          cabin={cabin}
          anchor={more}
          mapShown={mapShown}
          onAccess={open.onAccess}
          onMap={open.onMap}
          onJournal={open.onJournal}
          onClose={() => setMoreOpen(false)}
        />
      )}
    </header>
  )
}
