import { useEffect, useRef, useState } from 'react'

interface ColourFieldProps {
  label: string
  /** "#" and six hex digits. */
  value: string
  onChange: (value: string) => void
}

/** Picks any colour. The whole window may follow a drag, so it hears of one colour a frame. */
export function ColourField({ label, value, onChange }: ColourFieldProps) {
  const [dragged, setDragged] = useState<string>()
  const frame = useRef(0)
  useEffect(() => () => cancelAnimationFrame(frame.current), [])
  const pick = (colour: string) => {
    setDragged(colour)
    cancelAnimationFrame(frame.current)
    frame.current = requestAnimationFrame(() => {
      onChange(colour)
      setDragged(undefined)
    })
  }
  const shown = dragged ?? value
  return (
    <label className="ui-colour">
      <input type="color" value={shown} onChange={(event) => pick(event.target.value)} />
      <span>
        {label}
        <small>{shown.toUpperCase()}</small>
      </span>
    </label>
  )
}
