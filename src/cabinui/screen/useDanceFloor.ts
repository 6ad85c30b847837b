import { useCallback, useState } from 'react'
import type { DanceFloor } from '@/dancer/stage/stageLayout'

const NO_FLOOR: DanceFloor = { top: 0, height: 0 }

/** Where the cabin's screen has room for dancers. The answer's second part is for the element that fills that room. */
export function useDanceFloor() {
  const [floor, setFloor] = useState(NO_FLOOR)
  const place = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined
    const box = new ResizeObserver(() => {
      const { top, height } = element.getBoundingClientRect()
      const screen = element.closest('.cabin-screen')?.getBoundingClientRect()
      setFloor({ top: top - (screen?.top ?? 0), height })
    })
    box.observe(element)
    return () => {
      box.disconnect()
      setFloor(NO_FLOOR)
    }
  }, [])
  return [floor, place] as const
}
