import type { Element } from '@/xmpp/client/createXmppClient'

export const CABIN_SCREEN_NS = 'urn:tremzor:cabin-screen:0'

/** Whose screen in which room an offer asks for; null for any other offer. */
export function readScreenRef(jingle: Element): { room: string; sharer: string } | null {
  const { room = '', sharer = '' } = jingle.getChild('screen', CABIN_SCREEN_NS)?.attrs ?? {}
  return room.trim() && sharer.trim() ? { room: room.trim(), sharer: sharer.trim() } : null
}
