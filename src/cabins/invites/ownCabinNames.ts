import { loadRoomCatalog, rememberRoom } from '@/cabins/catalog/roomCatalog'
import { encodeRoomInvite, parseRoomInviteEnvelope } from '@/cabins/invites/inviteEnvelope'
import { showInvitedCabin } from '@/cabins/invites/keepInvite'
import { NAMELESS_CABIN } from '@/cabins/rooms/cabinRooms'
import { log } from '@/core/log/logger'
import { serverNow } from '@/core/serverTime'
import { withTimeout } from '@/core/withTimeout'
import { captureSession } from '@/xmpp/client/captureSession'
import { forOwnDevices } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'
import { openSealed, publishSealed, waitForKeys } from '@/xmpp/client/sealedNotes'

/*
 * On the server a cabin has no name. Whoever makes one leaves an invitation to himself in his own account, encrypted
 * for his other devices, where also one that is away finds it. As a text it would wake his phone, and show in other
 * programs.
 */

const NODE = 'urn:tremzor:cabin-names:0'
const OPTIONS = forOwnDevices('max')
const NOTING_MS = 10_000

async function note(room: string, name: string, pin?: string): Promise<void> {
  const { account } = captureSession()
  const nonce = crypto.randomUUID()
  const invite = { v: 1, sender: account, recipient: account, room, name, issuedAt: serverNow(), nonce, pin } as const
  await publishSealed(encodeRoomInvite(invite), { node: NODE, itemId: room, options: OPTIONS, idPrefix: 'cname' })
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
  if (!client || !(await waitForKeys(sameConnection))) return
  for (const item of await readNotes(client, NODE, rooms)) {
    const { id } = item.attrs
    const text = await openSealed(item)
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
