import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { useSession } from '@/core/session/sessionStore'

/** No hand stops sooner when the rows have changed places. */
export const UNSEEN_MS = 500
/** In a burst of news they change as often. */
const ORDERS_KEPT = 20

/**
 * A text that comes in moves its chat up, perhaps just as somebody presses another one: he means the chat that lay there
 * when he aimed. Answers which one that is.
 *
 * @param view names which chats are shown: of those that he chose himself, he means what he sees.
 */
export function useMeantRow(chats: readonly { jid: string }[], view: string): (pressed: string) => string {
  const order = chats.map(({ jid }) => jid).join('\n')
  /** The newest first. */
  const orders = useRef<{ view: string; rows: string[]; at: number }[]>([])
  useLayoutEffect(() => {
    const before = orders.current.filter((one) => one.view === view).slice(0, ORDERS_KEPT)
    orders.current = [{ view, rows: order.split('\n'), at: performance.now() }, ...before]
  }, [order, view])
  /** When the finger came down: an old one rests there for a while. */
  const aimedAt = useRef(0)
  useEffect(() => {
    const aim = ({ timeStamp }: Event) => void (aimedAt.current = timeStamp)
    window.addEventListener('pointerdown', aim, true)
    return () => window.removeEventListener('pointerdown', aim, true)
  }, [])
  return useCallback((pressed) => {
    const now = orders.current[0]!.rows
    const seen = orders.current.find(({ at }) => aimedAt.current - at >= UNSEEN_MS) ?? orders.current.at(-1)!
    const place = now.indexOf(pressed)
    const meant = seen.rows[place]
    if (meant === undefined || !now.includes(meant)) return pressed
    // Whoever answers two in turn knows that the open chat rises with his answer, and the other one comes to lie there.
    const open = useSession.getState().activeJid
    return meant === open && now.indexOf(meant) < place ? pressed : meant
  }, [])
}
