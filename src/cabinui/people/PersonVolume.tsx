import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import type { MusicMember } from '@/cabins/musicRoomSnapshot'
import { Slider } from '@/look/controls/Slider'
import { headerControls, isEnabled, moveTarget } from '@/look/menu/keyboard'

const MAX_MEMBER_VOLUME_PERCENT = 300
const HINT =
  'Громкость только у вас. Выше 100 % – усиление с ограничителем; на динамике без наушников другие могут слышать эхо'

/** These move the slider; the menu around it would move the focus. */
const keepSliderKeys = (event: KeyboardEvent) => {
  if (['ArrowUp', 'ArrowDown', 'Home', 'End'].includes(event.key)) event.stopPropagation()
}

/** Tab goes round between the volume, its button and the first action; the arrows lead through the others. */
function useShortRound(header: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const own = header.current
    const menu = own?.closest<HTMLElement>('[role="menu"]')
    if (!own || !menu) return undefined
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Tab') return
      event.preventDefault()
      event.stopPropagation() // the menu would go on to the next action
      const firstAction = [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')].find(isEnabled)
      const stops = [...headerControls(own), ...(firstAction ? [firstAction] : [])]
      const from = own.contains(document.activeElement) ? document.activeElement : (firstAction ?? null)
      moveTarget(stops, from, event.shiftKey ? 'previous' : 'next')?.focus()
    }
    menu.addEventListener('keydown', onKeyDown, true)
    return () => menu.removeEventListener('keydown', onKeyDown, true)
  }, [header])
}

interface PersonVolumeProps {
  member: MusicMember
  /** What the user calls him. */
  name: string
}

/** How loud the user hears one member; heads his menu. */
export function PersonVolume({ member: { nick, volume, muted }, name }: PersonVolumeProps) {
  const header = useRef<HTMLDivElement>(null)
  useShortRound(header)
  const percent = Math.round(volume * 100)
  const set = (value: number) => cabinVoiceMixer.setUserPrefs(nick, { volume: value / 100 })
  return (
    <div ref={header} className={`cabin-volume${muted ? ' cabin-volume-muted' : ''}`}>
      <span className="cabin-volume-initial" aria-hidden>
        {Array.from(name)[0]?.toUpperCase()}
      </span>
      <bdi className="ui-cut">{name}</bdi>
      <Slider
        label={`Громкость у меня: ${name}`}
        aria-valuetext={`${percent} %`}
        title={HINT}
        min={0}
        max={MAX_MEMBER_VOLUME_PERCENT}
        step={5}
        value={percent}
        onChange={set}
        onKeyDown={keepSliderKeys}
      />
      <button
        type="button"
        className={`cabin-volume-reset${percent > 100 ? ' cabin-volume-boosted' : ''}`}
        title="Вернуть 100 %"
        aria-label={`Громкость ${percent} %. Вернуть 100 %`}
        onClick={() => set(100)}
      >
        {percent}%
      </button>
    </div>
  )
}
