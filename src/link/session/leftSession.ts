import { perAccount } from '@/core/account/perAccount'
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

const lastWord = perAccount((): { say?: () => void } => ({}))

/** Tells the contact that a session is over, and again with the next server connection: this one may be broken. */
export function sayLastWord(say: () => void): void {
  lastWord().say = say
  say()
}

/** Ends the session that this page was in, or the page before it. Whoever knows that already takes no notice. */
export function endLeftSession(): void {
  lastWord().say?.()
  lastWord().say = undefined
  try {
    const [owner, route = '', sid = ''] = (sessionStorage.getItem(KEY) ?? '').split('\n')
    sessionStorage.removeItem(KEY)
    if (owner && owner === linkOwner()) sendFromHere(route, 'bye', sid)
  } catch {
    // a storage that refuses has none
  }
}
