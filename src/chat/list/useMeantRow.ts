import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'

/** No hand stops sooner when the rows have changed places. */
const UNSEEN_MS = 500

/**
 * A text that comes in moves its chat up, perhaps just as somebody presses another one: he means the chat that stood
 * there. Answers which one that is.
 */
export function useMeantRow(chats: readonly { jid: string }[]): (pressed: string) => string {
  const order = chats.map(({ jid }) => jid).join('\n')
  const places = useRef({ before: [] as string[], now: [] as string[], at: -UNSEEN_MS })
  useLayoutEffect(() => {
    places.current = { before: places.current.now, now: order.split('\n'), at: performance.now() }
  }, [order])
  /** When the finger came down: an old one rests there for a while. */
  const aimedAt = useRef(0)
  useEffect(() => {
    const aim = ({ timeStamp }: Event) => void (aimedAt.current = timeStamp)
    window.addEventListener('pointerdown', aim, true)
    return () => window.removeEventListener('pointerdown', aim, true)
  }, [])
  return useCallback((pressed) => {
    const { before, now, at } = places.current
    const areMoved = before.length === now.length // else somebody chose other chats, or searches
    return (areMoved && aimedAt.current - at < UNSEEN_MS && before[now.indexOf(pressed)]) || pressed
  }, [])
}
