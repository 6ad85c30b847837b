import { rememberRoom } from '@/cabins/catalog/roomCatalog'
import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { deviceSession } from '@/cabins/deviceSession'
import { encodeRoomInvite, inviteBodyText } from '@/cabins/invites/inviteEnvelope'
import { grantRoomAccess, refuseCircle } from '@/cabins/invites/roomAccess'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { DeliveryUnconfirmed } from '@/xmpp/outbox/outboxErrors'
import { encryption, roomRecipients } from '@/xmpp/ports'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'

interface CabinAccess {
  pin?: string
  accessGranted: boolean
}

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
  if (!sealed?.length) throw new Error('Не удалось защитить приглашение')

  if (access) {
    if (!access.accessGranted) await grantRoomAccess(room, recipient)
    check()
    const confirmed = new Set([...roomRecipients.load(sender, room), sender, recipient])
    roomRecipients.save(sender, room, [...confirmed])
    await rememberRoom(room, name, recipient, pin).catch((error: unknown) =>
      log.warn('room', 'catalog save failed', { error }),
    )
    check()
  }

  const id = makeId('rinv')
  const extras = [
    xml('origin-id', { xmlns: NS.SID, id }),
    xml('request', { xmlns: NS.RECEIPTS }),
    xml('store', { xmlns: NS.HINTS }),
  ]
  await deliver(socket, xml('message', { type: 'chat', to: recipient, id }, ...sealed, ...extras))
  const { jid, addMessage } = useSession.getState()
  const copy = { id, originId: id, from: sender, to: recipient, body, ts: issuedAt, mine: true, encrypted: true }
  if (bareJid(jid) === sender) addMessage({ ...copy, receipt: 'sent' })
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
  await sendRoomInvite(room, name, account, { pin, accessGranted })
}

/** Calls somebody who may enter into the cabin's voice. */
export const sendCabinCallInvite = (room: string, name: string, account: string): Promise<void> =>
  sendRoomInvite(room, name, account)
