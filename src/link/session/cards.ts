import { perAccount } from '@/core/account/perAccount'
import { isLinkIdConflicted, storeLinkCard } from '@/link/book/deviceBook'
import { linkBodyFindsWindows, linkBodyOpen, linkBodyWant } from '@/link/frames/packetBodies'
import { rememberCardRoute } from '@/link/session/cardRoutes'
import { ANNOUNCED } from '@/link/session/announceCard'
import { askFoundNumber } from '@/link/session/connectByNumber'
import { offerToFind } from '@/link/session/connectToComputer'
import { isDeniedContact } from '@/link/session/deniedContacts'
import type { IncomingPacket } from '@/link/session/incoming'
import { linkOwner, ownCardOpen, ownNumber } from '@/link/session/linkAccount'
import { sendFromHere } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import { resetLink } from '@/link/session/reset'
import { password, work } from '@/link/session/sessionWork'

/** The sid of cards that answer an announced one: these need no answer themselves. */
const ANSWERED = 'cardanswer'
/** A phone that travels is back online every few minutes. */
const ANSWER_EVERY_MS = 3_600_000

/** Somebody looks for a device: says what this one is, if it may be meant. */
export function answerFind(packet: IncomingPacket): void {
  const want = linkBodyWant(packet)
  const windows = linkBodyFindsWindows(packet)
  const meant = want === ownNumber() || (windows && want === null)
  if (!ownNumber() || !meant || isDeniedContact(packet.peer)) return
  sendFromHere(packet.route, 'card', windows ? packet.sid : ANNOUNCED, { open: ownCardOpen() })
}

/** Whether the computer that the user asked for by its number may be another than the one that answers. */
function isAmbiguous({ id, peer, route }: IncomingPacket, stored: string): boolean {
  if (password.number !== id) return false
  const { phase } = getLinkSession()
  const asked = phase !== 'idle' && phase !== 'seek' && work.route.includes('/') && work.route !== route
  return stored === 'ambiguous' || isLinkIdConflicted(linkOwner(), id) || password.holder !== peer || asked
}

/** When announced cards were answered, by the fingerprint of the pair. */
const answers = perAccount(() => new Map<string, number>())

/**
 * Who announces himself hears what this device is: it may have done so itself weeks ago, and nobody remembers that for
 * longer than one.
 */
function answerCard({ sid, peer, route, pair }: IncomingPacket): void {
  const isRecent = Math.abs(Date.now() - (answers().get(pair.fingerprint) ?? 0)) < ANSWER_EVERY_MS
  if (sid !== ANNOUNCED || isRecent || !ownNumber() || isDeniedContact(peer)) return
  answers().set(pair.fingerprint, Date.now())
  sendFromHere(route, 'card', ANSWERED, { open: ownCardOpen() })
}

/** A contact's device says what it is. */
export function takeCard(packet: IncomingPacket): void {
  const { id, peer, kind, pair, route } = packet
  const owner = linkOwner()
  const stored = storeLinkCard(owner, { id, jid: peer, kind, open: linkBodyOpen(packet), at: Date.now() })
  if (stored === 'stored') rememberCardRoute(owner, route, { id, kind, fingerprint: pair.fingerprint })
  answerCard(packet)
  offerToFind(packet)
  if (isAmbiguous(packet, stored)) resetLink('Номер совпал у разных устройств. Подключение остановлено')
  else askFoundNumber(packet)
}
