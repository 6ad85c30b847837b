import { rememberRoom } from '@/cabins/catalog/roomCatalog'
import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { deviceSession } from '@/cabins/deviceSession'
import { encodeRoomInvite, inviteBodyText } from '@/cabins/invites/inviteEnvelope'
import { openOnNewDevice } from '@/cabins/invites/openOnNewDevice'
import { grantRoomAccess, refuseCircle } from '@/cabins/invites/roomAccess'
import { perAccount } from '@/core/account/perAccount'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { DeliveryUnconfirmed } from '@/xmpp/outbox/outboxErrors'
import { encryption, roomRecipients } from '@/xmpp/ports'
import { noteMember } from '@/xmpp/rooms/roomMembers'
import { demandLine, sendConfirmed } from '@/xmpp/sending/sendConfirmed'

/** Whom the user let into a cabin whose name and PIN may not have reached him. */
const untold = perAccount(() => new Set<string>())
const guestKey = (room: string, account: string) => `${bareJid(room)} ${bareJid(account)}`
export const isUntold = (room: string, account: string): boolean => untold().has(guestKey(room, account))

interface CabinAccess {
  pin?: string
  accessGranted: boolean
}

const NOT_SEALED = 'Не удалось защитить приглашение'

/** Nobody sends an invitation again but the user: he learns when it got lost. */
async function deliver(socket: XmppClient, invitation: Element): Promise<void> {
  try {
    await sendConfirmed(socket, invitation)
  } catch (error) {
    if (!(error instanceof DeliveryUnconfirmed)) throw error
    throw new Error('Приглашение не дошло до сервера. Попробуйте ещё раз.', { cause: error })
  }
}

/** With `access` an invitation into the cabin, else a call into the voice of one that the other may enter. */
async function sendRoomInvite(toRoom: string, cabinName: string, to: string, access?: CabinAccess): Promise<void> {
  const { local, socket, check } = deviceSession()
  if (!socket) throw new Error('Нет сети')
  if (!local) throw new Error('Нет аккаунта')
  const [room, recipient, sender] = [bareJid(toRoom), bareJid(to), bareJid(local)]
  const body = inviteBodyText(cabinName)
  const name = cabinName.trim()
  const pin = isFourDigitPin(access?.pin) ? access.pin : undefined
  const issuedAt = serverNow()
  const kind = access ? { pin } : { call: true as const }
  const text = encodeRoomInvite({ v: 1, sender, recipient, room, name, issuedAt, nonce: crypto.randomUUID(), ...kind })
  const sealed = await encryption.encryptMessage(recipient, text)
  check()
  if (!sealed.ok) {
    await demandLine(socket) // without it nobody's keys come
    throw new Error(sealed.message || NOT_SEALED)
  }

  if (access) {
    if (!access.accessGranted) await grantRoomAccess(room, recipient)
    check()
    const allowed = new Set([...roomRecipients.load(sender, room), sender, recipient])
    roomRecipients.save(sender, room, [...allowed])
    noteMember(room, recipient) // the list of who may enter shows him at once
    await rememberRoom(room, name, recipient, pin).catch((error: unknown) =>
      log.warn('room', 'catalog save failed', { error }),
    )
    check()
  }

  // A device of his that the user refused meanwhile must not learn the PIN.
  if (!sealed.mayStillGo()) throw new Error(NOT_SEALED)
  const id = makeId('rinv')
  const extras = [
    xml('origin-id', { xmlns: NS.SID, id }),
    xml('request', { xmlns: NS.RECEIPTS }),
    xml('store', { xmlns: NS.HINTS }),
  ]
  const invitation = (elements: readonly Element[]) =>
    xml('message', { type: 'chat', to: recipient, id }, ...elements, ...extras)
  await deliver(socket, invitation(sealed.elements))
  const { jid, addMessage } = useSession.getState()
  const copy = { id, originId: id, from: sender, to: recipient, body, ts: issuedAt, mine: true, encrypted: true }
  if (bareJid(jid) === sender) addMessage({ ...copy, receipt: 'sent' })
  openOnNewDevice(room, recipient, async () => {
    const [client, again] = [getXmpp(), await encryption.encryptMessage(recipient, text)]
    if (client && again.ok) await sendConfirmed(client, invitation(again.elements))
  })
  log.info('room', 'приглашение отправлено', { room, account: recipient, pin: Boolean(pin) })
}

/** Lets somebody into the cabin and tells him so. */
export async function inviteToRoom(
  room: string,
  name: string,
  account: string,
  pin?: string,
  accessGranted = false,
): Promise<void> {
  refuseCircle(room)
  untold().add(guestKey(room, account))
  await sendRoomInvite(room, name, account, { pin, accessGranted })
  untold().delete(guestKey(room, account))
}

/** Calls somebody who may enter into the cabin's voice. */
export const sendCabinCallInvite = (room: string, name: string, account: string): Promise<void> =>
  sendRoomInvite(room, name, account)
