import type { ComponentProps, CSSProperties } from 'react'

type SliderProps = Omit<ComponentProps<'input'>, 'type' | 'value' | 'onChange' | 'aria-label' | 'min' | 'max'> & {
  /** Names it for screen readers. */
  label: string
  min: number
  max: number
  value: number
  onChange: (value: number) => void
}

/** Picks a number by eye: a place in a recording, a volume. */
export function Slider({ label, min, max, value, onChange, className = '', ...rest }: SliderProps) {
  const filled = max > min ? ((Math.min(max, Math.max(min, value)) - min) / (max - min)) * 100 : 0
  return (
    <input
      {...rest}
      type="range"
      aria-label={label}
      className={`ui-slider ${className}`.trimEnd()}
      style={{ '--filled': `${filled}%` } as CSSProperties}
      min={min}
      max={max}
      value={value}
      onChange={(event) => onChange(event.target.valueAsNumber)}
    />
  )
}
