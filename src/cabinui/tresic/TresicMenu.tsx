import { type RefObject, useState } from 'react'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { reportTresicError } from '@/cabinui/reportTresicError'
import { HeadedPopover } from '@/cabinui/screen/HeadedPopover'
import { TresicPlayer } from '@/cabinui/tresic/TresicPlayer'
import { useTresicSnapshot } from '@/cabinui/useTresicSnapshot'
import { confirmAction } from '@/core/ask/confirm'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Row } from '@/look/controls/Row'
import { useBusy } from '@/look/controls/useBusy'
import { loadMusicEngine } from '@/music/door'

interface TresicMenuProps {
  anchor: RefObject<HTMLElement | null>
  onClose: () => void
}

/** From the list of cabins: first where the music plays, then the player. */
export function TresicMenu({ anchor, onClose }: TresicMenuProps) {
  const music = useTresicSnapshot()
  const { current, rows } = useCabinSnapshot()
  const [picking, setPicking] = useState(true)
  const room = music.musicRoom ?? current ?? music.room
  const name = music.musicRoomName || rows.find(({ here }) => here)?.name || music.roomName
  const isPlayer = !picking && room !== null
  return (
    <HeadedPopover
      wide
      icon="tre-dj"
      title={isPlayer ? `TREsic · ${name}` : 'Где играть TREsic?'}
      closeLabel="Закрыть TREsic"
      anchor={anchor}
      onClose={onClose}
    >
      {isPlayer ? (
        <>
          <Button small kind="plain" icon="arrow-left" onClick={() => setPicking(true)}>
            Каюты
          </Button>
          <TresicPlayer key={room} music={music} room={current} />
        </>
      ) : (
        <CabinPicker rows={rows} playsIn={music.musicRoom ?? music.room} onPicked={() => setPicking(false)} />
      )}
    </HeadedPopover>
  )
}

interface CabinPickerProps {
  rows: readonly CabinRow[]
  playsIn: string | null
  onPicked: () => void
}

function CabinPicker({ rows, playsIn, onPicked }: CabinPickerProps) {
  const [busy, watch] = useBusy()
  const pick = async ({ jid, name, here }: CabinRow) => {
    if (here && playsIn === jid) return onPicked()
    const question = `Включить TREsic в «${name}»? Голос останется здесь.`
    // Back in the own cabin nothing is asked: his voice is there already.
    if (!here && !(await confirmAction(question, 'Включить'))) return
    try {
      await watch(loadMusicEngine().then((music) => music.hostCabin(jid)))
      onPicked()
    } catch (error) {
      reportTresicError(error)
    }
  }
  if (rows.length === 0)
    return <EmptyState icon="tre-dj" title="Кают пока нет." text="Создайте каюту – TREsic играет в ней." />
  return (
    <ul className="tresic-list" aria-label="Каюты">
      {rows.map((row) => (
        <li key={row.jid}>
          <Row
            title={<strong>{row.name}</strong>}
            detail={row.inVoice.length > 0 ? `${row.inVoice.length} в голосе` : 'пусто'}
            aside={row.here && <span className="ui-hint">вы здесь</span>}
            disabled={busy}
            onClick={() => void pick(row)}
          />
        </li>
      ))}
    </ul>
  )
}
