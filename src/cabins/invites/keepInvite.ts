import { catalogAccount } from '@/cabins/catalog/catalogKey'
import { keepPinForRun, rememberRoom } from '@/cabins/catalog/roomCatalog'
import { authenticatedRoomInvite, inviteFresh, isOwnCabin, type PlainInvite } from '@/cabins/invites/inviteEnvelope'
import { isTrustedInvite, mayNameCabin } from '@/cabins/invites/inviteTrust'
import { openDoor } from '@/cabins/list/closedDoors'
import { cabinName, nameCabins } from '@/cabins/list/knownCabins'
import { bookmarkCabin } from '@/cabins/rooms/bookmarkCabin'
import { NAMELESS_CABIN } from '@/cabins/rooms/cabinRooms'
import { perAccount } from '@/core/account/perAccount'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { serverNow } from '@/core/serverTime'
import { readItem, writeItem } from '@/core/storedItem'
import { taskQueue } from '@/core/taskQueue'
import { captureSession } from '@/xmpp/client/captureSession'
import { addBookmarkIfMissing } from '@/xmpp/rooms/bookmarks'
import { ensureContact } from '@/xmpp/roster/roster'

const acceptedKey = (account: string, room: string) => `tremzor.room.invite:${account}:${room}`

const lastAcceptedAt = (key: string) => Number(readItem(key)) || 0

/** Where nothing can be stored, the same invitation may be taken once more. */
const noteAccepted = (key: string, issuedAt: number) => writeItem(key, String(issuedAt))

export function showInvitedCabin(room: string, name: string, pin?: string): void {
  if (!isOwnCabin(room)) return
  keepPinForRun(room, pin)
  openDoor(room)
  nameCabins([{ jid: room, name }], () => true)
  ensureContact(room, { name: name.trim() || localPart(room), kind: 'group' })
}

/** Keeps the name and the PIN here, and the room in the bookmarks. */
async function acceptRoomInvite({ room, name, pin }: PlainInvite): Promise<void> {
  if (!isOwnCabin(room)) return
  void bookmarkCabin(room, () => addBookmarkIfMissing(room, NAMELESS_CABIN, false))
  await rememberRoom(room, name, undefined, pin)
}

/** Two copies of an invitation must not both find it new. */
const waiting = perAccount(() => new Map<string, ReturnType<typeof taskQueue>>())

/**
 * Takes an invitation out of a decrypted text, also out of the copy of one that the user sent from another device:
 * older versions there leave no other word of the name and the PIN. What fails a check leaves no trace. It comes only
 * once: a lost connection must not lose it.
 */
export async function handleEncryptedRoomInvite(text: string, from: string, to: string, quiet = false): Promise<void> {
  const invite = authenticatedRoomInvite(text, from, to)
  if (!invite) return
  const account = catalogAccount()
  const { sameAccount } = captureSession()
  const isOwn = invite.sender === account
  if (!isOwn && invite.recipient !== account) return
  const queue = waiting().get(invite.room) ?? taskQueue()
  waiting().set(invite.room, queue)
  await queue(async () => {
    const { room, name, pin, issuedAt, sender } = invite
    const key = acceptedKey(account, room)
    if (!sameAccount() || lastAcceptedAt(key) >= issuedAt) return
    const letsIn = !invite.call && inviteFresh(issuedAt, serverNow())
    if (!letsIn && cabinName(room) !== NAMELESS_CABIN) return
    const mayLetIn = () => (isOwn ? isOwnCabin(room) : isTrustedInvite(invite, sender))
    const isTrusted = await (letsIn ? mayLetIn() : mayNameCabin(room, sender, account))
    if (!isTrusted || !sameAccount()) return
    showInvitedCabin(room, name, pin)
    await acceptRoomInvite({ room, name, pin })
    if (!invite.call) noteAccepted(key, issuedAt) // one with the PIN may still be on its way
    if (letsIn && !quiet && !isOwn) showToast(`Приглашение в каюту «${name}». Войти можно из личного чата.`)
  })
}
