import { loadRoomCatalog, rememberRoom } from '@/cabins/catalog/roomCatalog'
import { encodeRoomInvite, parseRoomInviteEnvelope } from '@/cabins/invites/inviteEnvelope'
import { showInvitedCabin } from '@/cabins/invites/keepInvite'
import { NAMELESS_CABIN } from '@/cabins/rooms/cabinRooms'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { wait } from '@/core/wait'
import { withTimeout } from '@/core/withTimeout'
import { hasKeyForThisDevice } from '@/xmpp/archive/archiveCatchUp'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'
import { encryption } from '@/xmpp/ports'

/*
 * On the server a cabin has no name. Whoever makes one leaves an invitation to himself in his own account, sealed for
 * his other devices, where also one that is away finds it. As a text it would wake his phone, and show in other programs.
 */

const NODE = 'urn:tremzor:cabin-names:0'
const OPTIONS = forOwnDevices('256')
const NOTING_MS = 10_000
/** At the start the list of cabins is there before the keys are open. */
const KEYS_MS = 30_000
const LOOK_EVERY_MS = 500

async function note(room: string, name: string, pin?: string): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !encryption.canEncrypt()) return
  const nonce = crypto.randomUUID()
  const invite = { v: 1, sender: account, recipient: account, room, name, issuedAt: serverNow(), nonce, pin } as const
  const sealed = await encryption.encryptMessage(account, encodeRoomInvite(invite))
  const content = sealed.ok && sealed.mayStillGo() && sealed.elements.find((part) => part.is('encrypted', NS.OMEMO))
  if (content && sameConnection())
    await publishNode(client, { node: NODE, itemId: room, content, options: OPTIONS, idPrefix: 'cname' })
}

/** Never rejects, nor takes long: without it the cabin is only nameless elsewhere. */
export const noteCabinName = (room: string, name: string, pin?: string): Promise<void> =>
  withTimeout(note(room, name, pin), NOTING_MS, 'no answer').catch((error: unknown) =>
    log.info('room', 'name not noted for other own devices', { error }),
  )

/** For a device that was confirmed after the cabins were made. */
export async function noteAllCabinNames(): Promise<void> {
  const { sameConnection } = captureSession()
  for (const { jid, name, pin } of (await loadRoomCatalog()).rooms)
    if (name !== NAMELESS_CABIN && name !== jid && sameConnection()) await noteCabinName(jid, name, pin)
}

async function read(rooms: readonly string[]): Promise<void> {
  const { client, account, sameAccount, sameConnection } = captureSession()
  for (let waited = 0; !encryption.isReady(); waited += LOOK_EVERY_MS) {
    if (waited >= KEYS_MS || !sameConnection()) return
    await wait(LOOK_EVERY_MS)
  }
  if (!client) return
  for (const item of await readNotes(client, NODE, rooms)) {
    const [id, sealed] = [item.attrs.id, item.getChild('encrypted', NS.OMEMO)]
    const message = xml('message', { type: 'chat', from: account, to: account, id }, sealed)
    if (!hasKeyForThisDevice(message)) continue
    const text = await encryption.decryptMessage(message, { historyReplay: true })
    const invite = parseRoomInviteEnvelope(text ?? '')
    if (!sameAccount()) return
    if (invite?.sender !== account || invite.room !== id || !rooms.includes(id)) continue
    showInvitedCabin(id, invite.name, invite.pin)
    await rememberRoom(id, invite.name, undefined, invite.pin)
  }
}

/** Takes over what another device of the user noted about these cabins. Never rejects. */
export async function readCabinNames(rooms: readonly string[]): Promise<void> {
  if (rooms.length > 0)
    await read(rooms).catch((error: unknown) => log.info('room', 'no names from other own devices', { error }))
}
