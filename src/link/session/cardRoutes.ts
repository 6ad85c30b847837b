import { perAccount } from '@/core/account/perAccount'
import { bareJid, jidResource } from '@/core/jid'
import { resourcesOf } from '@/core/session/contactOf'
import { setFields } from '@/core/setFields'
import { isLinkIdConflicted } from '@/link/book/deviceBook'
import type { LinkKind } from '@/link/frames/packet'
import { linkRoute } from '@/link/session/linkAccount'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

const CARD_ROUTES_MAX = 80
const CARD_ROUTE_FRESH_MS = 5 * 60_000
/** More devices of one contact aren't asked. */
const LINK_FIND_MAX_ROUTES = 12

interface RouteCard {
  id: string
  kind: LinkKind
  /** Of the pair. */
  fingerprint: string
  at: number
}

/** Which of a contact's online devices said what it is. Only true for one connection. */
const known = perAccount(() => ({
  localJid: '' as string | null,
  client: null as XmppClient | null,
  cards: new Map<string, RouteCard>(),
}))

export function forgetCardRoutes(): void {
  known().cards.clear()
}

export function rememberCardRoute(account: string, from: string, card: Omit<RouteCard, 'at'>): void {
  const localJid = getLocalJid()
  const client = getXmpp()
  if (!client || !jidResource(localJid) || bareJid(localJid) !== account || !jidResource(from)) return
  const state = known()
  if (state.localJid !== localJid || state.client !== client)
    setFields(state, { localJid, client, cards: new Map<string, RouteCard>() })
  const { cards } = state
  const route = linkRoute(from)
  cards.delete(route)
  cards.set(route, { ...card, at: Date.now() })
  for (const oldest of cards.keys()) {
    if (cards.size <= CARD_ROUTES_MAX) break
    cards.delete(oldest)
  }
}

/** The contact's online devices. */
export function contactRoutes(peer: string): string[] {
  const own = resourcesOf(peer).filter((resource) => jidResource(resource) && bareJid(resource) === peer)
  return [...new Set(own.map(linkRoute))]
}

/** Where to look for the contact's devices: one by one, or all at once when none is known to be online. */
export const findRoutes = (peer: string): string[] => {
  const routes = contactRoutes(peer).slice(0, LINK_FIND_MAX_ROUTES)
  return routes.length ? routes : [peer]
}

/** The one of the routes that is the linked computer, as it said lately; none when that isn't clear. */
export function pickCardRoute(
  account: string,
  routes: readonly string[],
  number: string,
  fingerprint: string,
): { route: string; id: string } | null {
  const { client, localJid, cards } = known()
  const sameConnection = client !== null && client === getXmpp() && localJid === getLocalJid()
  if (!sameConnection || bareJid(localJid) !== account) return null
  if (!routes.length || routes.length > LINK_FIND_MAX_ROUTES) return null
  const now = Date.now()
  const found = routes.flatMap((route) => {
    const card = cards.get(route)
    const fresh = card && card.at <= now && now - card.at <= CARD_ROUTE_FRESH_MS
    const fits = fresh && card.fingerprint === fingerprint && card.kind === 'windows' && (!number || card.id === number)
    return fits ? [{ route, id: card.id }] : []
  })
  return found.length === 1 && !isLinkIdConflicted(account, found[0]!.id) ? found[0]! : null
}
