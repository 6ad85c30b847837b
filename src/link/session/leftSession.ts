import { linkOwner } from '@/link/session/linkAccount'
import { sendFromHere } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import { sessionRoute } from '@/link/session/sessionWork'

/** Account, route and sid of the session that this page was left in, each on a line. */
const KEY = 'tremzor.link.left'

// Nothing can be encrypted any more while a page closes. Without a word the computer would wait half a minute for the
// connection, and let nobody in by a grant meanwhile.
addEventListener('pagehide', () => {
  const { caller, sid } = getLinkSession()
  try {
    if (caller && sid) sessionStorage.setItem(KEY, [linkOwner(), sessionRoute(), sid].join('\n'))
  } catch {
    // then it waits
  }
})

/** After a reload: ends the session that the page before was in. */
export function endLeftSession(): void {
  try {
    const [owner, route = '', sid = ''] = (sessionStorage.getItem(KEY) ?? '').split('\n')
    sessionStorage.removeItem(KEY)
    if (owner && owner === linkOwner()) sendFromHere(route, 'bye', sid)
  } catch {
    // a storage that refuses has none
  }
}
