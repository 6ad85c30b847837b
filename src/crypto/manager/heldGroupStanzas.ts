import { bareJid, jidResource } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import type { Element } from '@/xmpp/client/createXmppClient'

const MAX_HELD = 40

interface HeldStanza {
  stanza: Element
  /** When an archived message was sent. */
  stamp?: number
  historyReplay: boolean
}

const held = new Map<string, HeldStanza>()

/** Who really sent a group message; unknown until the room has told. */
export function mucRealSenderJid(from: string): string | undefined {
  const room = bareJid(from)
  const sender = bareJid(useSession.getState().resolveMucOccupantJid(room, jidResource(from))?.trim())
  return sender.includes('@') && sender !== room ? sender : undefined
}

/** Keeps a group message until its sender is known. */
export function holdMucStanza(stanza: Element, stamp: number | undefined, historyReplay: boolean): void {
  const { id, from } = stanza.attrs
  held.set(id ?? `${from}:${held.size}`, { stanza, stamp, historyReplay })
  while (held.size > MAX_HELD) held.delete(held.keys().next().value!)
}

export const dropHeldStanzas = (): void => held.clear()
