import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { hasOnePane } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'

/** No hand stops sooner when the rows have changed places. */
export const UNSEEN_MS = 500
/** Nobody has seen an order that stood for less. */
const SEEN_MS = 150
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
    const at = performance.now()
    const rows = order.split('\n')
    const seen = orders.current.filter((one, age) => one.view === view && (age > 0 || at - one.at >= SEEN_MS))
    const risen = rows.find((jid, place) => jid !== orders.current[0]?.rows[place])
    const isHisDoing = risen && messagesWith(risen).at(-1)?.mine // he knows that what he answers rises
    orders.current = [{ view, rows, at }, ...(isHisDoing ? [] : seen.slice(0, ORDERS_KEPT))]
  }, [order, view])
  // On a phone the rows change places behind the open chat too, and nobody sees it.
  const isCovered = useSession(({ activeJid }) => activeJid !== null) && hasOnePane()
  useLayoutEffect(() => {
    if (!isCovered) orders.current = [{ ...orders.current[0]!, at: performance.now() }]
  }, [isCovered])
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
    const meant = seen.rows[now.indexOf(pressed)]
    return meant !== undefined && now.includes(meant) ? meant : pressed
  }, [])
}
