import { useRef, useState } from 'react'
import { TresicMenu } from '@/cabinui/tresic/TresicMenu'
import { useTresicSnapshot } from '@/cabinui/useTresicSnapshot'
import { IconButton } from '@/look/controls/IconButton'

/** The music's button in the list of cabins. */
export function TresicListButton() {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const { nowPlaying, state } = useTresicSnapshot()
  return (
    <>
      <IconButton
        ref={button}
        icon="tre-dj"
        label="TREsic"
        aria-expanded={open}
        aria-pressed={(nowPlaying !== null && !state?.paused) || undefined}
        onClick={() => setOpen(!open)}
      />
      {open && <TresicMenu anchor={button} onClose={() => setOpen(false)} />}
    </>
  )
}
