import { useEffect, useEffectEvent } from 'react'

/** While the component lives: a press outside of what `keeps` holds, or Escape, calls `onDismiss`. */
export function useDismiss(keeps: (pressed: Node) => boolean, onDismiss: () => void): void {
  const pressed = useEffectEvent((event: Event) => {
    if (event.target instanceof Node && !keeps(event.target)) onDismiss()
  })
  const escaped = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    onDismiss()
  })
  useEffect(() => {
    const onPress = (event: Event) => pressed(event)
    const onKey = (event: KeyboardEvent) => escaped(event)
    document.addEventListener('mousedown', onPress)
    document.addEventListener('touchstart', onPress, { passive: true })
    document.addEventListener('keydown', onKey)
    return () => {
      document.removeEventListener('mousedown', onPress)
      document.removeEventListener('touchstart', onPress)
      document.removeEventListener('keydown', onKey)
    }
  }, [])
}
