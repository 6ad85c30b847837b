import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { placeAtEnd, placeByTime, placedOnce } from '@/core/places/messagePlaces'
import { serverNow } from '@/core/serverTime'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { workerGetPinnedIdentities } from '@/crypto/keys/workerOperations'
import { captureReceiveOperation, omemo } from '@/crypto/manager/managerState'
import { isReady } from '@/crypto/manager/readiness'
import { applyArchivedAction } from '@/xmpp/archive/archivedMessages'
import type { Element } from '@/xmpp/client/createXmppClient'
import { encryption } from '@/xmpp/ports'
import { messageStableId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import type { Occasion } from '@/xmpp/receiving/parsedMessage'
import { parseChatMessageEl } from '@/xmpp/receiving/parseMessage'
import { CABIN_HISTORY } from '@/xmpp/rooms/cabinMemory'
import { groupAuthorOf, proveAuthor } from '@/xmpp/rooms/groupAuthor'

/** All that a cabin repeats may be by people who have left. */
const MAX_HELD = CABIN_HISTORY

interface Origin {
  /** When an archived message was sent. */
  stamp?: number
  occasion: Occasion
}

interface HeldStanza extends Origin {
  stanza: Element
  /** When a live message came, which decides its place however late it is decrypted. */
  arrivedAt: number
  /** None of what a room repeats: its time tells. */
  place?: number
  /** It didn't open as a text of the device that it names. */
  unproven?: true
}

const held = new Map<string, HeldStanza>()

/**
 * Keeps a group message until the room has told who its sender is. Over a new connection a room may go on sending
 * before it is joined again: what came by then is repeated after the join, and is news only there.
 */
export function holdMucStanza(stanza: Element, origin: Origin): void {
  const { from } = stanza.attrs
  const room = bareJid(from)
  if (origin.occasion === 'live' && !contactOf(room)?.mucJoined) return
  const place = origin.stamp === undefined ? placeAtEnd(room, messagesWith(room)) : undefined
  held.set(`${from} ${stanzaIdsOf(stanza)[0]?.id ?? messageStableId(stanza)}`, {
    ...origin,
    stanza,
    arrivedAt: serverNow(),
    place,
  })
  while (held.size > MAX_HELD) held.delete(held.keys().next().value!)
}

export const dropHeldStanzas = (): void => held.clear()

/**
 * The cabin's member with that device, if it has written to this one before: its key is kept since, and nobody else's
 * text opens with it.
 */
async function ownerOfDevice(room: string, deviceId: number): Promise<string | undefined> {
  const people = useSession.getState().getMucMemberBareJids(room)
  const pins = await Promise.all(people.map((jid) => workerGetPinnedIdentities(omemo.account, jid)))
  const owners = people.filter((_, at) => pins[at]!.some((pin) => pin.deviceId === deviceId))
  return owners.length === 1 ? owners[0] : undefined
}

/**
 * A cabin never names somebody who had left before the user came for the first time. Then the key tells whose text it
 * is.
 */
async function isKnownByKey(key: string, one: HeldStanza, check: () => void): Promise<boolean> {
  const { stanza, stamp, unproven } = one
  const room = bareJid(stanza.attrs.from)
  const device = Number(stanza.getChild('encrypted', NS.OMEMO)?.getChild('header')?.attrs.sid)
  if (unproven || !device || !isCabinRoom(room)) return false
  const owner = await ownerOfDevice(room, device)
  check()
  if (!owner || !held.delete(key)) return false
  const open = () => encryption.decryptMessage(stanza, { occasion: 'past', stamp })
  const isProven = await proveAuthor(stanza, owner, open)
  check()
  if (!isProven) held.set(key, { ...one, unproven: true })
  return isProven
}

/** Decrypts the held messages whose senders are known by now. */
export async function retryPendingMucDecrypt(): Promise<void> {
  const { deviceId, account } = omemo
  if (held.size === 0 || deviceId === null || !isReady()) return
  const capture = captureReceiveOperation(deviceId)
  for (const [key, one] of held) {
    const { stanza, stamp, occasion, arrivedAt } = one
    if (groupAuthorOf(stanza)) held.delete(key)
    else if (!(await isKnownByKey(key, one, () => capture.check()))) continue
    const room = bareJid(stanza.attrs.from)
    try {
      const parsed = await parseChatMessageEl(stanza, {
        meBare: account,
        mucNick: contactOf(room)?.mucNick,
        occasion,
        at: stamp ?? arrivedAt,
      })
      capture.check()
      if (parsed.kind === 'action') applyArchivedAction({ peer: room, parsed }, { fromArchive: stamp !== undefined })
      else if (parsed.kind === 'text') {
        const list = messagesWith(room)
        const message = placedOnce(parsed.msg, one.place ?? placeByTime(list, stamp ?? arrivedAt, 0), list)
        useSession.getState().addMessage(stamp === undefined ? message : { ...message, fromArchive: true })
      }
    } catch (error) {
      capture.check()
      log.warn('omemo', 'pending muc decrypt failed', error)
    }
  }
}
