interface Touches {
  touches: ArrayLike<{ clientX: number; clientY: number }>
}

interface SwipeOptions {
  /** Pixels to the side before it counts. */
  threshold?: number
  onSwipe: (direction: 'left' | 'right') => void
}

/** Touch handlers that tell a swipe to the side from scrolling, once for each gesture. */
export function createSwipeDetector({ threshold = 60, onSwipe }: SwipeOptions) {
  let start: { x: number; y: number } | undefined

  return {
    onTouchStart: ({ touches }: Touches): void => {
      const touch = touches[0]
      start = touch && { x: touch.clientX, y: touch.clientY }
    },
    onTouchMove: ({ touches }: Touches): void => {
      const touch = touches[0]
      if (!start || !touch) return
      const dx = touch.clientX - start.x
      const dy = touch.clientY - start.y
      if (Math.abs(dx) <= threshold || Math.abs(dx) <= 1.5 * Math.abs(dy)) return
      start = undefined
      onSwipe(dx > 0 ? 'right' : 'left')
    },
    onTouchEnd: (): void => {
      start = undefined
    },
  }
}
