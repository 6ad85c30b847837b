import { bareJid } from '@/core/jid'
import { personOf } from '@/core/session/contactOf'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { AVATAR_CACHE_LIMIT, type AvatarRecord, isAvatarJid } from '@/look/avatars/avatarImage'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const LOG_LIMIT = 512

/** What is known and under way for one signed-in account. The next account gets a run of its own. */
export interface AvatarRun {
  /** Bare JID; empty while nobody is signed in. */
  readonly owner: string
  /** The latest stored comes last. */
  readonly photos: Map<string, AvatarRecord>
  /** When each photo was last asked for. */
  readonly asked: Map<string, number>
  /** Whose space said nothing the last time. */
  readonly unanswered: Set<string>
  /** The number of each JID's newest fetch or change: an older fetch gives up. */
  readonly tokens: Map<string, number>
  readonly fetches: Map<string, Promise<string | null>>
  /** Whose photo changed while it was being fetched or published. */
  readonly changed: Set<string>
  /** Fetches that wait for their turn; told false, they don't get one. */
  readonly waiting: ((turn: boolean) => void)[]
  /** The owner's own photo is being saved. */
  publishing: boolean
  wasOnline: boolean
}

const newRun = (owner: string): AvatarRun => ({
  owner,
  photos: new Map(),
  asked: new Map(),
  unanswered: new Set(),
  tokens: new Map(),
  fetches: new Map(),
  changed: new Set(),
  waiting: [],
  publishing: false,
  wasOnline: false,
})

let run = newRun('')
let lastToken = 0

export const avatarRun = (): AvatarRun => run
export const signedInAccount = (): string => bareJid(useSession.getState().jid)

export function startAvatarRun(owner: string): void {
  for (const tell of run.waiting.splice(0)) tell(false)
  run = newRun(owner)
  for (const changes of changesByJid.values()) changes.tell()
}

/** Whether the run is still the signed-in account's and, with a client, that one is still online. */
export const isAvatarRunCurrent = (mine: AvatarRun, client?: XmppClient): boolean =>
  mine === run &&
  mine.owner !== '' &&
  mine.owner === signedInAccount() &&
  (!client || (client === getXmpp() && useSession.getState().conn === 'online'))

/** The owner and the people among the contacts have photos; rooms have none. */
export function isAvatarPeer({ owner }: AvatarRun, jid: string): boolean {
  if (!isAvatarJid(jid)) return false
  if (jid === owner) return true
  const contact = personOf(jid)
  return contact !== undefined && !isRoom(contact)
}

/** Puts an entry at the newest end and drops the oldest beyond the limit. */
export function keepNewest<T>(map: Map<string, T>, key: string, value: T, limit = LOG_LIMIT): void {
  map.delete(key)
  map.set(key, value)
  if (map.size > limit) map.delete(map.keys().next().value!)
}

/** Makes every earlier fetch of the JID give up. The answer tells whether a later one did the same to this. */
export function takeToken(mine: AvatarRun, jid: string): () => boolean {
  const token = ++lastToken
  keepNewest(mine.tokens, jid, token)
  return () => mine.tokens.get(jid) === token
}

const changesByJid = new Map<string, ReturnType<typeof signal>>()

/** Calls back when the photo of one JID may have changed. */
export function onAvatarChange(jid: string, listener: () => void): () => void {
  const changes = changesByJid.get(jid) ?? signal(() => () => changesByJid.delete(jid))
  changesByJid.set(jid, changes)
  return changes.subscribe(listener)
}

export function storeAvatar(mine: AvatarRun, jid: string, record: AvatarRecord): void {
  keepNewest(mine.photos, jid, record, AVATAR_CACHE_LIMIT)
  changesByJid.get(jid)?.tell()
}

/** The photo in memory as a data URL. */
export function getCachedAvatarUrl(jid: string | null | undefined): string | null {
  return (isAvatarRunCurrent(run) && run.photos.get(bareJid(jid))?.dataUrl) || null
}
