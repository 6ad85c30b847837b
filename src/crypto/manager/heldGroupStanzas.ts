import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { placeAtEnd, placedOnce } from '@/core/places/messagePlaces'
import { serverNow } from '@/core/serverTime'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { captureReceiveOperation, omemo } from '@/crypto/manager/managerState'
import { isReady } from '@/crypto/manager/readiness'
import { applyArchivedAction } from '@/xmpp/archive/archivedMessages'
import type { Element } from '@/xmpp/client/createXmppClient'
import { messageStableId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import { parseChatMessageEl } from '@/xmpp/receiving/parseMessage'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'

const MAX_HELD = 40

interface Origin {
  /** When an archived message was sent. */
  stamp?: number
  historyReplay: boolean
  live: boolean
}

interface HeldStanza extends Origin {
  stanza: Element
  /** When a live message came, which decides its place however late it is decrypted. */
  arrivedAt: number
  place: number
}

const held = new Map<string, HeldStanza>()

/**
 * Keeps a group message until the room has told who its sender is. Over a new connection a room may go on sending
 * before it is joined again: what came by then is repeated after the join, and is news only there.
 */
export function holdMucStanza(stanza: Element, origin: Origin): void {
  const { from } = stanza.attrs
  const room = bareJid(from)
  if (origin.live && !contactOf(room)?.mucJoined) return
  const place = placeAtEnd(room, messagesWith(room))
  held.set(`${from} ${stanzaIdsOf(stanza)[0]?.id ?? messageStableId(stanza)}`, {
    ...origin,
    stanza,
    arrivedAt: serverNow(),
    place,
  })
  while (held.size > MAX_HELD) held.delete(held.keys().next().value!)
}

export const dropHeldStanzas = (): void => held.clear()

/** Decrypts the held messages whose senders are known by now. */
export async function retryPendingMucDecrypt(): Promise<void> {
  const { deviceId, account } = omemo
  if (held.size === 0 || deviceId === null || !isReady()) return
  const capture = captureReceiveOperation(deviceId)
  for (const [key, { stanza, stamp, historyReplay, live, arrivedAt, place }] of held) {
    if (!groupAuthorOf(stanza)) continue
    held.delete(key)
    const room = bareJid(stanza.attrs.from)
    try {
      const parsed = await parseChatMessageEl(stanza, {
        meBare: account,
        mucNick: contactOf(room)?.mucNick,
        archiveTs: stamp,
        arrivedAt,
        historyReplay,
        live,
      })
      capture.check()
      if (parsed.kind === 'action') applyArchivedAction({ peer: room, parsed }, { fromArchive: stamp !== undefined })
      else if (parsed.kind === 'text') {
        const message = placedOnce(parsed.msg, place, messagesWith(room))
        useSession.getState().addMessage(stamp === undefined ? message : { ...message, fromArchive: true })
      }
    } catch (error) {
      capture.check()
      log.warn('omemo', 'pending muc decrypt failed', error)
    }
  }
}
