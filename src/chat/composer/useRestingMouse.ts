import { type MouseEvent, useEffect, useState } from 'react'

const LONGEST_REST_MS = 8000

/**
 * Whether the mouse still rests where it pressed. What comes there instead would be pressed by whoever isn't sure that he
 * met the button, and looks for a while before he presses it again.
 */
export function useRestingMouse() {
  const [pressedAt, setPressedAt] = useState<number>()
  useEffect(() => {
    if (pressedAt === undefined) return
    const timer = setTimeout(() => setPressedAt(undefined), LONGEST_REST_MS)
    return () => clearTimeout(timer)
  }, [pressedAt])
  return {
    rests: pressedAt !== undefined,
    handlers: {
      onClick({ nativeEvent, timeStamp }: MouseEvent) {
        const byMouse = 'pointerType' in nativeEvent && nativeEvent.pointerType === 'mouse'
        setPressedAt(byMouse ? timeStamp : undefined)
      },
      onPointerLeave: () => setPressedAt(undefined),
    },
  }
}
