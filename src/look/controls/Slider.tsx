import { type ComponentProps, type CSSProperties, useEffect, useEffectEvent, useRef } from 'react'
import { stopsScrolling, useDrag, type Way } from '@/core/mobile/useDrag'
import { isSecondHalf } from '@/core/window/meantPresses'

type InputProps = Omit<ComponentProps<'input'>, 'ref' | 'type' | 'value' | 'onChange' | 'aria-label' | 'min' | 'max'>
interface SliderProps extends InputProps {
  /** Names it for screen readers. */
  label: string
  min: number
  max: number
  value: number
  /** With each movement, and with what was there before when the touch didn't count. */
  onChange: (value: number) => void
  /** Where it was let go, or undefined where that changed nothing. A key chooses with each step. */
  onSettle?: (value: number | undefined, by: 'press' | 'key') => void
}

/** Less is no movement yet, in pixels. */
const SLIP_PX = 10

interface Press {
  before: number
  /** A finger may only scroll past, until it moves along the slider or lets go. */
  meant: boolean
  /** It only stopped what was still scrolling, or belongs to the press that brought the slider here. */
  idle: boolean
  chosen?: number
}

const slips = ({ x, y }: Way) => Math.hypot(x, y) > SLIP_PX

/**
 * Picks a number by eye: a place in a recording, a volume.
 *
 * | A finger                              | `onChange`                 | `onSettle`      |
 * | ------------------------------------- | -------------------------- | --------------- |
 * | moves along it                        | with each movement         | when it lets go |
 * | taps on it                            | when it lets go            | likewise        |
 * | scrolls the page, or stops it         | never                      | never           |
 * | is taken away by a call that comes up | with what was there before | with nothing    |
 */
export function Slider({ label, min, max, value, onChange, onSettle, className = '', ...rest }: SliderProps) {
  const filled = max > min ? ((Math.min(max, Math.max(min, value)) - min) / (max - min)) * 100 : 0
  const press = useRef<Press>(undefined)
  const input = useRef<HTMLInputElement>(null)
  const byKey = useRef<number>(undefined)
  const drag = useDrag<Press>({
    begin: (event) =>
      (press.current = {
        before: value,
        meant: event.pointerType !== 'touch',
        idle: stopsScrolling() || isSecondHalf(event),
      }),
    move(way, held) {
      if (slips(way) && Math.abs(way.x) > Math.abs(way.y)) held.meant = true
    },
    letGo(way, { meant, idle, chosen }) {
      press.current = undefined
      if (!meant && (idle || slips(way))) return
      if (!meant && chosen !== undefined) onChange(chosen)
      onSettle?.(chosen, 'press')
    },
    putBack({ before, meant, chosen }) {
      press.current = undefined
      if (!meant || chosen === undefined) return
      onChange(before)
      onSettle?.(undefined, 'press')
    },
  })

  function choose(to: number): void {
    if (press.current) press.current.chosen = to
    else byKey.current = to
    if (press.current?.meant !== false) onChange(to)
  }
  const settleByKey = useEffectEvent(() => {
    if (byKey.current !== undefined) onSettle?.(byKey.current, 'key')
    byKey.current = undefined
  })
  useEffect(() => {
    const element = input.current // its own event: React's comes with each movement
    element?.addEventListener('change', settleByKey)
    return () => element?.removeEventListener('change', settleByKey)
  }, [])

  return (
    <input
      {...rest}
      {...drag}
      ref={input}
      type="range"
      aria-label={label}
      className={`ui-slider ${className}`.trimEnd()}
      style={{ '--filled': `${filled}%` } as CSSProperties}
      min={min}
      max={max}
      value={value}
      // React hears the browser's "change" here, too: after a touch that scrolled, it tells nothing new.
      onChange={({ target, nativeEvent }) => nativeEvent.type === 'input' && choose(target.valueAsNumber)}
    />
  )
}
