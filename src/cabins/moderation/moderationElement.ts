import { isBareJid } from '@/cabins/invites/inviteEnvelope'
import { jidDomain } from '@/core/jid'
import type { Element } from '@/xmpp/client/createXmppClient'

export const CABIN_MODERATION_NS = 'urn:tremzor:cabin-moderation:1'
const MOST_ROWS = 256
const LONGEST_NICK = 256
const LONGEST_JID = 320

interface ModerationRow {
  nick: string
  /** Bare. */
  jid: string
  muted: boolean
}

/** Who may speak in a cabin, as its room service says. */
export interface ModerationRecord {
  room: string
  generation: string
  revision: number
  /** Everybody's program there obeys. */
  compatible: boolean
  rows: readonly ModerationRow[]
}

const readFlag = (text: string | undefined) => (text === '0' || text === '1' ? text === '1' : undefined)

/** Whole or not at all, except for who has an endless nick: any guest could silence all others with one. */
export function readModeration(element: Element | undefined, room: string, account: string): ModerationRecord | null {
  const { room: itsRoom, v, generation = '', revision = '', compatible } = element?.attrs ?? {}
  const isCompatible = readFlag(compatible)
  const count = /^\d+$/.test(revision) ? Number(revision) : -1
  const users = element?.getChildElements() ?? []
  if (itsRoom !== room || v !== '1' || isCompatible === undefined || users.length > MOST_ROWS) return null
  if (!/^[a-z0-9-]{12,80}$/i.test(generation) || count < 0 || !Number.isSafeInteger(count)) return null

  const rows = new Map<string, ModerationRow>()
  for (const { name, attrs } of users) {
    const { nick = '', jid, muted } = attrs
    const isMuted = readFlag(muted)
    const isPerson = isBareJid(jid) && jid === jid.toLowerCase() && jid.length <= LONGEST_JID
    if (name !== 'user' || !nick || rows.has(nick) || isMuted === undefined) return null
    if (!isPerson || jidDomain(jid) !== jidDomain(account)) return null
    rows.set(nick, { nick, jid, muted: isMuted })
  }
  const list = [...rows.values()]
  if (!list.some(({ jid }) => jid === account)) return null
  const readable = list.filter(({ nick }) => nick.length <= LONGEST_NICK)
  return { room, generation, revision: count, compatible: isCompatible, rows: readable }
}
