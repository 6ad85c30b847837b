import { bareJid, sameBareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { useSession } from '@/core/session/sessionStore'
import { type DomvaraPosition, useDomvaraPositions } from '@/media/location/peoplePositions'

/* Whose phone fell silent is still looked for where he was last, also after the page has loaded anew. */

const KEY = 'tremzor.lastPlaces'

/** A cabin's people come anew with each visit, and the user's own place with his GPS. */
const isKept = ({ mine, room }: DomvaraPosition) => !mine && !room

function keep(positions: readonly DomvaraPosition[]): void {
  const kept = positions.filter(isKept)
  try {
    if (kept.length === 0) sessionStorage.removeItem(KEY)
    else sessionStorage.setItem(KEY, JSON.stringify({ account: bareJid(useSession.getState().jid), kept }))
  } catch {
    // without storage they are known until the next load
  }
}

function readKept(account: string): readonly DomvaraPosition[] {
  try {
    const { account: owner, kept } = recordOf(parseJson(sessionStorage.getItem(KEY) ?? ''))
    return owner === account && Array.isArray(kept) ? (kept as DomvaraPosition[]) : []
  } catch {
    return []
  }
}

/** From now on. They are forgotten with the account. */
export function keepLastPlaces(): void {
  useSession.subscribe(({ jid }, before) => {
    if (!jid || sameBareJid(jid, before.jid)) return
    const known = useDomvaraPositions.getState()
    const earlier = readKept(bareJid(jid)).filter(({ key }) => known.every((position) => position.key !== key))
    if (earlier.length > 0) useDomvaraPositions.setState([...earlier, ...known], true)
  })
  useDomvaraPositions.subscribe(keep)
}
