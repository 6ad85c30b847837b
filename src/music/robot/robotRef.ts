import { type Element, xml } from '@/xmpp/client/createXmppClient'

const CABIN_ROBOT_NS = 'urn:tremzor:cabin-robot:0'

export const robotElement = (room: string): Element => xml('robot', { xmlns: CABIN_ROBOT_NS, room })

/** The cabin that an offered sound is for; null for any other offer. */
export const parseRobotElement = (jingle: Element): string | null =>
  jingle.getChild('robot', CABIN_ROBOT_NS)?.attrs.room?.trim() || null
