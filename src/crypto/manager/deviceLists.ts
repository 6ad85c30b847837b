import { answerWithin } from '@/core/answerWithin'
import { announce } from '@/core/appBus'
import { conditionOf } from '@/core/errorText'
import { MAX_PEER_DEVICES } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { isRosterContact } from '@/core/session/contact'
import { personOf } from '@/core/session/contactOf'
import { signal } from '@/core/signal'
import { TookTooLong, withTimeout } from '@/core/withTimeout'
import { workerForgetDevice, workerGetPinnedIdentities } from '@/crypto/keys/workerOperations'
import { captureOperation, omemo } from '@/crypto/manager/managerState'
import { DEVICE_LIST_NODE, itemContent, readDeviceList, readRequest } from '@/crypto/manager/pepNodes'
import {
  isConfirmedWithOtherKey,
  listDeviceTrust,
  noteListed,
  pinDeviceIdentity,
  refusedAt,
  seedDeviceBaseline,
} from '@/crypto/trust/deviceTrust'
import { deviceRoster } from '@/crypto/trust/trustMap'
import type { PeerBundle } from '@/crypto/worker/protocol'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const DEVICE_LIST_MAX_AGE_MS = 5 * 60_000
/** A list that couldn't be read is asked for again after this time. */
const DEVICE_LIST_RETRY_MS = 60_000
const DEVICE_LIST_TIMEOUT_MS = 6_000
const LATE_LIST_TIMEOUT_MS = 15_000
/** Whoever signs in waits for it. */
const FIRST_LOOK_MS = 1_500
const OWN_ROSTER_MAX_AGE_MS = 30_000
const VERIFIED_ROSTER_TTL_MS = 30_000
const SENDER_REFRESH_MS = 5 * 60_000

interface KnownList {
  ids: readonly number[]
  readAt: number
  /** The last read failed: the ids may be out of date. */
  unreadable: boolean
  /** A server refused: the keys are shown to contacts only, or the address leads nowhere. */
  refused?: boolean
}

/** The last known list of every person, whether read, published or pushed. Kept when the account changes. */
const lists = new Map<string, KnownList>()

/** Connections where a list came too late. On a slow line each does: what needs one waits longer there. */
const slowLines = new WeakSet<XmppClient>()

/** Told when something about somebody's published keys became known. */
export const keysLearned = signal()

export function sameDevices(a: readonly number[], b: readonly number[]): boolean {
  const devices = new Set(a)
  return devices.size === new Set(b).size && b.every((id) => devices.has(id))
}

/**
 * Cuts a list that is too long. It doesn't count as unreadable: one member could block his whole group that way.
 * Whoever knows the password can put thousands of devices before the true ones, so known devices come first. So does
 * this very device: where it is missing, it publishes the list again.
 */
function bounded(peer: string, ids: readonly number[]): readonly number[] {
  if (ids.length <= MAX_PEER_DEVICES) return ids
  const roster = deviceRoster(peer)
  const mine = ids.filter((id) => peer === omemo.account && id === omemo.deviceId)
  const known = ids.filter((id) => roster?.has(String(id)))
  return [...new Set([...mine, ...known, ...ids])].slice(0, MAX_PEER_DEVICES)
}

/**
 * Tells the user that refused devices are back on his list, even if they returned while this one was off. A device
 * puts itself there when it is used, and contacts trust it until they are told.
 */
function tellReturned(devices: readonly number[]): void {
  const refused = devices.filter((id) => refusedAt(omemo.account, id) !== undefined)
  if (refused.length === 0) return
  showToast(
    `Открыто устройство, которое вы убрали: ${refused.join(', ')}. Друзья снова пишут и ему. Если оно не у вас, попросите их не доверять ему, а того, кто ведёт пространство, – сменить пароль.`,
    { sticky: true, patient: true },
  )
}

/** Answers the stored list, which stays the same object while the devices do. */
function remember(peer: string, ids: readonly number[]): readonly number[] {
  const known = lists.get(peer)?.ids
  const kept = known && sameDevices(known, ids) ? known : ids
  lists.set(peer, { ids: kept, readAt: Date.now(), unreadable: false })
  const isOwn = peer === omemo.account
  // Own devices count even if they were never confirmed.
  const met = isOwn
    ? listDeviceTrust(peer).map(({ deviceId }) => deviceId)
    : [...(deviceRoster(peer) ?? [])].map(Number)
  const returned = noteListed(peer, kept, met)
  if (isOwn) tellReturned(returned)
  keysLearned.tell()
  return kept
}

function markUnreadable(peer: string, refused: boolean): void {
  const readAt = Date.now() - DEVICE_LIST_MAX_AGE_MS + DEVICE_LIST_RETRY_MS
  lists.set(peer, { ids: lists.get(peer)?.ids ?? [], readAt, unreadable: true, refused })
  keysLearned.tell()
}

export const isDeviceListUnreadable = (jid: string): boolean => lists.get(bareJid(jid))?.unreadable === true
export const isDeviceListRefused = (jid: string): boolean => lists.get(bareJid(jid))?.refused === true
/** Whether it is known which devices somebody has, or that his server shows us none. A silent server tells neither. */
export function isDeviceListAnswered(jid: string): boolean {
  const list = lists.get(bareJid(jid))
  return list !== undefined && (!list.unreadable || list.refused === true || list.ids.length > 0)
}
export const knownDeviceIds = (jid: string): readonly number[] => lists.get(bareJid(jid))?.ids ?? []
export const rememberDeviceIds = (jid: string, ids: readonly number[]): void => void remember(bareJid(jid), ids)

/** A contact's device list as just read from the server, for a message that may only go to verified devices. */
export interface VerifiedRecipientRoster {
  account: string
  xmpp: XmppClient
  ids: readonly number[]
  checkedAt: number
  /** The devices' published keys, added once all were read: the next messages use them again. */
  bundles?: ReadonlyMap<number, PeerBundle>
}

const verifiedRosters = new Map<string, VerifiedRecipientRoster>()

/** Whether the contact still has just these devices, as far as anybody told us. */
export function isRosterUnchanged(peer: string, { account, xmpp, ids }: VerifiedRecipientRoster): boolean {
  const list = lists.get(peer)
  return account === omemo.account && xmpp === getXmpp() && ids === list?.ids && !list.unreadable
}

/** The list read last; none once the devices changed, can't be read, or after half a minute. */
export function currentRecipientRoster(peer: string): VerifiedRecipientRoster | undefined {
  const roster = verifiedRosters.get(peer)
  const isCurrent = roster && isRosterUnchanged(peer, roster) && Date.now() - roster.checkedAt < VERIFIED_ROSTER_TTL_MS
  return isCurrent ? roster : undefined
}

export async function getVerifiedRecipientRoster(peer: string): Promise<VerifiedRecipientRoster | undefined> {
  const current = currentRecipientRoster(peer)
  if (current) return current
  await fetchDeviceList(peer, { fresh: true, verifyRecipientRoster: true })
  return currentRecipientRoster(peer)
}

export const dropVerifiedRosters = (): void => verifiedRosters.clear()

interface FetchOptions {
  fresh?: boolean
  maxAgeMs?: number
  /** Set when the list decides who may read a message: a doubtful answer then counts as none. */
  verifyRecipientRoster?: boolean
}

/** The devices of an account. Without a connection or an answer, those known before. */
export async function fetchDeviceList(jid: string, options: FetchOptions = {}): Promise<readonly number[]> {
  const { fresh = false, maxAgeMs, verifyRecipientRoster: verify = false } = options
  const peer = bareJid(jid)
  const capture = captureOperation()
  const check = () => verify && capture.check()
  await hydratePeerIdentityPins(peer)
  check()

  const known = lists.get(peer)
  if (known && !fresh) {
    const age = Date.now() - known.readAt
    if (maxAgeMs !== undefined && known.unreadable && age < DEVICE_LIST_MAX_AGE_MS) return known.ids
    if (known.ids.length > 0 && age < (maxAgeMs ?? DEVICE_LIST_MAX_AGE_MS)) {
      if (known.unreadable) lists.set(peer, { ...known, unreadable: false })
      seedDeviceBaseline(peer, known.ids)
      return known.ids
    }
  }
  const xmpp = getXmpp()
  if (!xmpp) {
    // Nobody was asked: that isn't "no devices".
    if (!known) lists.set(peer, { ids: [], readAt: -Infinity, unreadable: true })
    return known?.ids ?? []
  }

  const accept = (read: readonly number[]) => {
    const ids = remember(peer, read)
    seedDeviceBaseline(peer, ids)
    if (verify) verifiedRosters.set(peer, { account: capture.account, xmpp, ids, checkedAt: Date.now() })
    return ids
  }
  const isNeeded = verify || !known?.ids.length
  const patience = isNeeded && slowLines.has(xmpp) ? LATE_LIST_TIMEOUT_MS : DEVICE_LIST_TIMEOUT_MS
  let failure: unknown
  const refuse = () => {
    markUnreadable(peer, isRefusal(failure) || isItemNotFound(failure))
    return verify ? [] : knownDeviceIds(peer)
  }
  let reply: Element | undefined
  const asked = xmpp.iqCaller.request(readRequest(peer, DEVICE_LIST_NODE))
  try {
    reply = await withTimeout(asked, patience, 'OMEMO_DEVICE_LIST_TIMEOUT')
  } catch (error) {
    failure = error
  }
  check()
  if (verify && lists.get(peer)?.ids !== known?.ids) return []
  if (reply) {
    const { ids, complete } = readDeviceList(itemContent(reply, 'list'))
    return verify && !complete ? refuse() : accept(bounded(peer, ids))
  }
  if (isItemNotFound(failure) && !isStranger(peer)) {
    log.info('omemo', 'узла devicelist ещё нет – считаем список пустым', { jid: peer })
    return accept([])
  }
  const timedOut = failure instanceof TookTooLong
  const noteLate = () => slowLines.add(xmpp)
  if (timedOut) asked.then(noteLate, () => {}) // a silent server says nothing about the line
  log.warn('omemo', timedOut ? 'fetch device list timeout' : 'fetch device list failed', { jid: peer, err: failure })
  return refuse()
}

/**
 * Whether the account has never had a device, as far as the server tells in time. Nothing is kept of the answer: a backup
 * may know better whom to trust.
 */
export async function hasNoDeviceYet(account: string): Promise<boolean> {
  const read = async () => {
    const reply = await getXmpp()?.iqCaller.request(readRequest(account, DEVICE_LIST_NODE))
    return reply !== undefined && readDeviceList(itemContent(reply, 'list')).ids.length === 0
  }
  return answerWithin(FIRST_LOOK_MS, () => read().catch(isItemNotFound), false)
}

/**
 * Who hasn't accepted us, or doesn't exist. Newer servers say that he has no keys, as they do of a contact who never
 * signed in; older ones refuse to answer.
 */
function isStranger(peer: string): boolean {
  const { subscription } = personOf(peer) ?? {}
  return peer !== omemo.account && subscription !== 'to' && subscription !== 'both'
}

const REFUSALS = [
  'forbidden',
  'not-authorized',
  'not-allowed',
  'remote-server-not-found',
  'service-unavailable', // a server that keeps no keys for anybody
  'feature-not-implemented',
]

/** Whether a server answered that it has nothing for us, unlike a broken connection. */
export const isRefusal = (error: unknown): boolean => REFUSALS.includes(conditionOf(error))

export const isItemNotFound = (error: unknown): boolean => conditionOf(error) === 'item-not-found'

let ownRosterRead: { account: string; xmpp: XmppClient | null; epoch: number; ids: Promise<readonly number[]> } | null =
  null

/** One's own devices, not older than half a minute. Messages sent together share one read. */
export function getOwnDirectRoster(): Promise<readonly number[]> {
  const { account, repairEpoch: epoch } = omemo
  const xmpp = getXmpp()
  const running = ownRosterRead
  if (running?.account === account && running.xmpp === xmpp && running.epoch === epoch) return running.ids
  const ids = fetchDeviceList(account, { maxAgeMs: OWN_ROSTER_MAX_AGE_MS })
  const read = { account, xmpp, epoch, ids }
  ownRosterRead = read
  const forget = () => {
    if (ownRosterRead === read) ownRosterRead = null
  }
  ids.then(forget, forget)
  return ids
}

/** Accounts and peers whose pinned keys were, or are being, taken over from the crypto worker. */
const hydrations = new Map<string, Promise<void>>()
const hydrationKey = (peer: string) => `${omemo.account}|${peer}`

/** Compares a peer's devices with the keys that this device first saw for them. */
export function hydratePeerIdentityPins(jid: string): Promise<void> {
  const peer = bareJid(jid)
  const key = hydrationKey(peer)
  const running = hydrations.get(key)
  if (running) return running
  const hydration = takeOverPins(omemo.account, peer).catch((error: unknown) => {
    if (hydrations.get(key) === hydration) hydrations.delete(key)
    throw error
  })
  hydrations.set(key, hydration)
  return hydration
}

async function takeOverPins(account: string, peer: string): Promise<void> {
  const pins = await workerGetPinnedIdentities(account, peer)
  if (omemo.account !== account) return
  for (const { deviceId, identityKeyB64 } of pins)
    // The user's decision counts more than the key that came first, which would lock the true device out.
    if (isConfirmedWithOtherKey(peer, deviceId, identityKeyB64)) await workerForgetDevice(account, peer, deviceId)
    else pinDeviceIdentity(peer, deviceId, identityKeyB64)
  if (omemo.account !== account) return
  seedDeviceBaseline(
    peer,
    pins.map(({ deviceId }) => deviceId),
  )
}

/** The worker may have stored a new key of this peer: it is compared again. */
export const expectNewPins = (jid: string): void => void hydrations.delete(hydrationKey(bareJid(jid)))
export const forgetHydratedPins = (): void => hydrations.clear()

const senderRefreshes = new Map<string, number>()

/**
 * A message came from a device that isn't on its owner's known list: the list is read again before the next message to
 * them.
 */
export function noteSenderDevice(jid: string, deviceId: number): void {
  const peer = bareJid(jid)
  const known = lists.get(peer)
  if (!known || known.ids.includes(deviceId)) return
  const key = `${peer}.${deviceId}`
  if (Date.now() - (senderRefreshes.get(key) ?? -Infinity) < SENDER_REFRESH_MS) return
  senderRefreshes.set(key, Date.now())
  lists.set(peer, { ...known, readAt: -Infinity })
  verifiedRosters.delete(peer)
  log.info('omemo', 'sender device not in cached list - refresh on next send', {
    from: peer,
    sid: deviceId,
    cached: known.ids,
  })
}

/** A changed list as the server pushes it; null for any other event. */
export function takeDeviceListPush(stanza: Element): { publisher: string; ids: readonly number[] | null } | null {
  const items = stanza.getChild('event', `${NS.PUBSUB}#event`)?.getChild('items')
  const node = items?.attrs.node ?? ''
  if (node !== DEVICE_LIST_NODE && !(node.startsWith(NS.OMEMO) && node.endsWith('.devicelist'))) return null
  const publisher = bareJid(stanza.attrs.from)
  const item = items?.getChild('item')
  const list = item?.getChild('list', NS.OMEMO) ?? item?.getChild('list')
  if (!list) return { publisher, ids: null }

  // Anybody can push a list, and thousands of devices would fill the storage. When it matters, the list is read anyway.
  const known = publisher === omemo.account || isRosterContact(personOf(publisher))
  if (!known) return { publisher, ids: null }
  const ids = bounded(publisher, readDeviceList(list).ids)
  const changed = !sameDevices(knownDeviceIds(publisher), ids)
  remember(publisher, ids)
  seedDeviceBaseline(publisher, ids)
  log.debug('omemo', 'device list push', { from: publisher, ids })
  if (changed) {
    verifiedRosters.delete(publisher)
    announce('tremzor-omemo-device-list-changed', { account: omemo.account, peer: publisher })
  }
  return { publisher, ids }
}
