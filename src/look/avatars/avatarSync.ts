import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { AVATAR_METADATA } from '@/look/avatars/avatarNodes'
import {
  type AvatarRun,
  avatarRun,
  getCachedAvatarUrl,
  isAvatarPeer,
  isAvatarRunCurrent,
  keepNewest,
  signedInAccount,
  startAvatarRun,
  takeToken,
} from '@/look/avatars/avatarRun'
import { fetchContactAvatar } from '@/look/avatars/fetchAvatar'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Photos of the account and its contacts, kept up to date from their own spaces. */

const FETCHES_AT_ONCE = 2
const WAITING_LIMIT = 128
const PREFETCH_LIMIT = 128
/** Between two fetches of one photo that nobody announced, and where the first got no answer. */
const FETCH_PAUSE_MS = 3_600_000
const RETRY_PAUSE_MS = 60_000

let running = 0

function pumpAvatarQueue(): void {
  const { waiting } = avatarRun()
  while (running < FETCHES_AT_ONCE && waiting.length > 0) {
    running++
    waiting.shift()!(true)
  }
}

function endTurn(): void {
  running--
  pumpAvatarQueue()
}

const isDue = (run: AvatarRun, jid: string) =>
  Date.now() - (run.asked.get(jid) ?? -Infinity) >= (run.unanswered.has(jid) ? RETRY_PAUSE_MS : FETCH_PAUSE_MS)

/** Brings a photo up to date unless that was done a moment ago. Answers it as a data URL. */
export function requestAvatar(address: string, force = false): Promise<string | null> {
  const run = avatarRun()
  const jid = bareJid(address.trim())
  if (!run.owner || !isAvatarPeer(run, jid)) return Promise.resolve(null)
  const known = () => Promise.resolve(getCachedAvatarUrl(jid))
  if (run.publishing && jid === run.owner) return known()
  const underWay = run.fetches.get(jid)
  if (underWay) return underWay
  if (!force && !isDue(run, jid)) return known()
  if (run.waiting.length >= WAITING_LIMIT) return known()

  keepNewest(run.asked, jid, Date.now())
  const turn = new Promise<boolean>((resolve) => run.waiting.push(resolve))
  const fetch = turn
    .then((mine) => (mine ? fetchContactAvatar(run, jid).finally(endTurn) : null))
    .finally(() => run.fetches.delete(jid))
  run.fetches.set(jid, fetch)
  pumpAvatarQueue()
  return fetch
}

function syncAvatars(): void {
  const { conn, contacts } = useSession.getState()
  const account = signedInAccount()
  if (account !== avatarRun().owner) startAvatarRun(account)
  const run = avatarRun()
  if (!account) return
  const isOnline = conn === 'online'
  if (isOnline && !run.wasOnline) run.asked.clear()
  run.wasOnline = isOnline
  // Announcements alone aren't enough: one may be lost, and so may the fetch that it starts.
  const people = contacts.filter((contact) => !isRoom(contact)).slice(0, PREFETCH_LIMIT - 1)
  for (const wanted of [account, ...people.map((person) => person.jid)])
    if (isDue(run, wanted)) void requestAvatar(wanted)
}

let started = false

/** Follows the session from now on. */
export function startAvatarSync(): void {
  if (started) return
  started = true
  syncAvatars()
  useSession.subscribe((now, before) => {
    if (now.jid !== before.jid || now.conn !== before.conn || now.contacts !== before.contacts) syncAvatars()
  })
}

/** Once nothing is under way for the JID: fetches its photo if it changed meanwhile. */
export async function fetchIfChanged(run: AvatarRun, jid: string): Promise<void> {
  await run.fetches.get(jid)
  if (!isAvatarRunCurrent(run) || (run.publishing && jid === run.owner) || !run.changed.delete(jid)) return
  await requestAvatar(jid, true)
}

/** Takes the announcements of changed photos. They only start a fetch: what they hold isn't read. */
export function handleAvatarEvent(message: Element): boolean {
  const event = message.getChild('event', `${NS.PUBSUB}#event`)
  if (!['items', 'purge', 'delete'].some((change) => event?.getChild(change)?.attrs.node === AVATAR_METADATA))
    return false
  const run = avatarRun()
  const jid = bareJid(message.attrs.from)
  if (!isAvatarRunCurrent(run) || !isAvatarPeer(run, jid)) return true
  if (run.publishing && jid === run.owner) {
    run.changed.add(jid)
    return true
  }
  takeToken(run, jid)
  if (!run.fetches.has(jid)) void requestAvatar(jid, true)
  else if (!run.changed.has(jid)) {
    run.changed.add(jid)
    void fetchIfChanged(run, jid)
  }
  return true
}
