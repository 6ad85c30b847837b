import { roomPin } from '@/cabins/catalog/roomCatalog'
import { deviceSession } from '@/cabins/deviceSession'
import { inviteBodyText, isBareJid, isGroupCabinJid, isSameDomain } from '@/cabins/invites/inviteEnvelope'
import { affiliationIn, BELONGING, isSubscribedPerson, MODERATORS } from '@/cabins/invites/inviteTrust'
import { inviteToRoom, isUntold, sendCabinCallInvite } from '@/cabins/invites/sendInvite'
import { fetchCircleCabinAccess } from '@/cabins/service/serviceCabins'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import type { Contact } from '@/core/session/contact'
import { contactOf, personOf } from '@/core/session/contactOf'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

export interface InviteCandidate {
  jid: string
  name: string
  /** He may enter already: he is called, not invited. */
  inRoom: boolean
}

/** Only they let new people in, and nobody does into a circle's cabin. */
const mayInviteNew = (room: string, affiliation: string) => MODERATORS.includes(affiliation) && !isCircleCabin(room)

/** Whom the user may invite into the cabin or call there. */
export function cabinInviteCandidates(
  people: readonly Contact[],
  own: string,
  room: string,
  ownAffiliation: string,
): InviteCandidate[] {
  const cabin = contactOf(room)
  if (!own || !BELONGING.includes(ownAffiliation) || !cabin?.mucJoined) return []
  const { displayName } = useChatPrefs.getState()
  const candidates = new Map<string, InviteCandidate>()
  for (const contact of people) {
    const jid = bareJid(contact.jid)
    if (!isSubscribedPerson(contact) || !isBareJid(jid) || jid === bareJid(own) || !isSameDomain(jid, own)) continue
    const inRoom = BELONGING.includes(affiliationIn(cabin, jid))
    if (inRoom || mayInviteNew(room, ownAffiliation)) candidates.set(jid, { jid, name: displayName(contact), inRoom })
  }
  return [...candidates.values()].toSorted((a, b) => russianOrder.compare(a.name, b.name))
}

/** Whether the contact may enter already, and knows it; throws when the user may not invite him. */
function checkRights(room: string, contact: string): boolean {
  const cabin = contactOf(room)
  if (!isSubscribedPerson(personOf(contact)) || !cabin?.mucJoined)
    throw new Error('Контакт или каюта больше не доступны')
  const own = myMucAffiliation(room)
  if (!BELONGING.includes(own)) throw new Error('Вы больше не участник каюты')
  if (isCircleCabin(room)) return true
  const isMember = BELONGING.includes(affiliationIn(cabin, contact))
  if (!isMember && !mayInviteNew(room, own)) throw new Error('Новых участников приглашает создатель каюты')
  return isMember && !isUntold(room, contact)
}

export async function inviteContactToCabin(room: string, cabinName: string, contact: string): Promise<void> {
  const { local, socket, check } = deviceSession('Сеанс сменился – приглашение остановлено')
  if (!local || !socket) throw new Error('Нет соединения')
  inviteBodyText(cabinName)
  if (!isBareJid(room) || !isBareJid(contact)) throw new Error('Не удалось проверить адрес приглашения')
  if (!isGroupCabinJid(bareJid(room))) throw new Error('Это не каюта вашего пространства')
  if (bareJid(contact) === bareJid(local) || !isSameDomain(contact, local))
    throw new Error('Выберите контакт вашего пространства')
  const isMember = () => {
    check()
    return checkRights(room, contact)
  }
  if (!isMember()) {
    const pin = await roomPin(room)
    if (!isMember()) return inviteToRoom(room, cabinName.trim(), contact, pin)
  }
  if (isCircleCabin(room)) {
    const members = await fetchCircleCabinAccess(bareJid(room))
    if (!members.has(bareJid(contact))) throw new Error('Позвать можно только участника круга')
    isMember()
  }
  return sendCabinCallInvite(room, cabinName, contact)
}
