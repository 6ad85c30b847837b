/*
 * Grants or takes away entry to a cabin by setting the person's affiliation in the room over XMPP.
 * Both ways refuse circle cabins first and then wait for the request; taking entry away goes on to
 * the saved recipients and the catalog.
 */
import { catalogSession, dropRoomMember } from '@/cabins/catalog/roomCatalog'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { xml } from '@/xmpp/client/createXmppClient'
import { LINE_BROKE } from '@/xmpp/client/captureSession'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { roomRecipients } from '@/xmpp/ports'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

export function refuseCircle(room: string): void {
  if (isCircleCabin(room)) throw new Error('Доступ к каюте круга меняется в админке')
}

async function setAffiliation(room: string, account: string, affiliation: 'member' | 'none'): Promise<void> {
  const client = getXmpp()
  if (!client) throw new Error('Нет сети')
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation, jid: bareJid(account) }))
  const iq = xml('iq', { type: 'set', to: bareJid(room), id: makeId('rmem') }, query)
  await whileConnected(client, client.iqCaller.request(iq), LINE_BROKE)
}

export async function grantRoomAccess(room: string, account: string): Promise<void> {
  refuseCircle(room)
  await setAffiliation(room, account, 'member')
  log.info('room', 'доступ выдан', { room, account })
}

export async function revokeRoomAccess(room: string, account: string): Promise<void> {
  refuseCircle(room)
  // Taken before the request, so that the recipients changed below belong to the account that
  // began this.
  const { account: own, check } = catalogSession()
  await setAffiliation(room, account, 'none')
  check()
  // The other recipients stay as they were; this runs after the request, so a refused one leaves
  // the list untouched.
  const others = roomRecipients.load(own, room).filter((recipient) => recipient !== bareJid(account))
  roomRecipients.save(own, room, others)
  try {
    await dropRoomMember(room, account)
  } catch (error) {
    // By now the affiliation and the recipients are changed, so a failed catalog write is logged
    // and doesn't make the call fail.
    check()
    log.warn('room', 'catalog member drop failed', { error })
  }
  log.info('room', 'доступ снят', { room, account })
}
