import { nameStranger } from '@/core/chatprefs/nameStranger'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'

interface ContactCard {
  jid: string
  name?: string
}

const CARD_JID = /xmpp:([A-Z\d._%+-]+@[A-Z\d.-]+\.[A-Z]{2,})/i
/** Some senders put the emoji first. A card without a name goes on with the address. */
const CARD_NAME = /(?:^|📇)[\t\p{Zs}]*Контакт:\s*(?!xmpp:)([^\n]*)/imu

const LONGEST_NAME = 100

/** The contact that a message shares. */
export function parseContactCard(text: string): ContactCard | undefined {
  const jid = CARD_JID.exec(text)?.[1]?.toLowerCase()
  return jid ? { jid, name: CARD_NAME.exec(text)?.[1]?.slice(0, LONGEST_NAME).trim() || undefined } : undefined
}

/** Opens the chat with a shared contact; one who is new gets the name that the card gives. */
export function openContactCard(jid: string, name = ''): void {
  nameStranger(jid, name, `📇 ${name || 'Контакт'}`, serverNow())
  useSession.getState().setActive(jid)
}
