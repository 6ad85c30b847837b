import { type MouseEvent, memo } from 'react'
import type { CabinRow as Cabin } from '@/cabins/list/cabinListSnapshot'
import { useCabinUnread } from '@/cabinui/useCabinUnread'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { Badge } from '@/look/controls/Badge'
import { Row } from '@/look/controls/Row'
import { Spinner } from '@/look/controls/Spinner'
import { Icon } from '@/look/icons/Icon'

const MOST_DOTS = 6
const MOST_NAMES = 4

/** Who talks there, in one line. */
export function summarizeNames(nicks: readonly string[]): string {
  if (nicks.length === 0) return 'пусто'
  const rest = nicks.length - MOST_NAMES
  return nicks.slice(0, MOST_NAMES).join(', ') + (rest > 0 ? ` +${rest}` : '')
}

/** The cabin's porthole: whoever talks inside is a moon around it. */
function Porthole({ inVoice }: { inVoice: number }) {
  const dots = Math.min(MOST_DOTS, inVoice)
  return (
    <span className="cabin-porthole" data-live={dots > 0 || undefined} aria-hidden>
      <Icon name="room" size={20} />
      {Array.from({ length: dots }, (_, index) => (
        <i key={index} style={{ rotate: `${(index / dots) * 360 - 50}deg` }} />
      ))}
    </span>
  )
}

function CabinState({ here, joining }: Cabin) {
  if (joining)
    return (
      <span className="cabin-state">
        <Spinner /> Подключаем…
      </span>
    )
  return here && <span className="cabin-state">вы здесь</span>
}

interface CabinRowProps {
  cabin: Cabin
  onOpen: (cabin: Cabin) => void
  onMenu: (cabin: Cabin, event: MouseEvent) => void
}

export const CabinRow = memo(function CabinRow({ cabin, onOpen, onMenu }: CabinRowProps) {
  const { jid, name, unseen, inVoice, here, playing } = cabin
  const unread = useCabinUnread(jid)
  return (
    <Row
      className="cabin-row"
      selected={here}
      leading={<Porthole inVoice={inVoice.length} />}
      title={<b title={name}>{name}</b>}
      detail={
        <>
          {!unseen && summarizeNames(inVoice.map((nick) => nameInRoom(jid, nick)))}
          {playing && (
            <span className="cabin-song">
              <Icon name="music" size={14} />
              <span>{playing}</span>
            </span>
          )}
        </>
      }
      aside={
        <span className="cabin-row-end">
          <CabinState {...cabin} />
          {inVoice.length > 0 && (
            <span className="cabin-voices" title={`${inVoice.length} в голосе`}>
              <Icon name="headphones" size={16} />
              {inVoice.length}
            </span>
          )}
          <Badge count={unread} label="непрочитанных" />
        </span>
      }
      onClick={() => onOpen(cabin)}
      onContextMenu={(event) => {
        event.preventDefault()
        onMenu(cabin, event)
      }}
    />
  )
})
