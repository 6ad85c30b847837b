import { announce } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isItemNotFound, isRefusal, keysLearned } from '@/crypto/manager/deviceLists'
import { captureOperation, deviceKey, omemo } from '@/crypto/manager/managerState'
import { bundleNode, itemContent, readBundle, readRequest } from '@/crypto/manager/pepNodes'
import { sessionErrors } from '@/crypto/manager/sessionErrors'
import { pinDeviceIdentity, verifiedDevice } from '@/crypto/trust/deviceTrust'
import type { PeerBundle } from '@/crypto/worker/protocol'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** A listed device without published keys counts as dead after this time. */
const DEAD_AFTER_MS = 30_000

interface Misses {
  count: number
  firstAt: number
  lastAt: number
}

/** By device: how often in a row its keys weren't found. */
const misses = new Map<string, Misses>()
/** Devices whose keys weren't read for a reason that doesn't prove them gone. */
const unreadable = new Set<string>()

/** Devices whose published keys are invalid, or hidden from us: only their owner can change that. */
const unusable = new Set<string>()

export function noteUnusableKeys(jid: string, deviceId: number): void {
  unusable.add(deviceKey(jid, deviceId))
  keysLearned.tell()
}

/** By person: since when a device lacks keys. Another one doesn't restart it, or messages would wait for ever. */
const keylessSince = new Map<string, number>()

/** The device can't be written to, however long one waits. */
export function hasNoUsableKeys(jid: string, deviceId: number): boolean {
  const key = deviceKey(jid, deviceId)
  if (isDeadDevice(jid, deviceId) || unusable.has(key)) return true
  return misses.has(key) && Date.now() - (keylessSince.get(bareJid(jid)) ?? Infinity) >= DEAD_AFTER_MS
}

export const isBundleUnreadable = (jid: string, deviceId: number): boolean => unreadable.has(deviceKey(jid, deviceId))

/** A listed device without keys, which can neither be verified nor written to. Nothing waits for it. */
export function isDeadDevice(jid: string, deviceId: number): boolean {
  const missed = misses.get(deviceKey(jid, deviceId))
  return missed !== undefined && missed.count >= 2 && missed.lastAt - missed.firstAt >= DEAD_AFTER_MS
}

/** Then its keys aren't asked for again yet: a dead device is looked at now and then, not for every message. */
export function wasFoundDeadLately(jid: string, deviceId: number): boolean {
  const missed = misses.get(deviceKey(jid, deviceId))
  return isDeadDevice(jid, deviceId) && Date.now() - missed!.lastAt < DEAD_AFTER_MS
}

/**
 * The published keys of a device; null when they can't be used. With a fingerprint, only those of a device that is
 * still verified by it. A device that has a session isn't dead without them.
 */
export async function fetchBundle(
  jid: string,
  deviceId: number,
  fingerprint?: string,
  hasSession = false,
): Promise<PeerBundle | null> {
  const peer = bareJid(jid)
  const key = deviceKey(peer, deviceId)
  const xmpp = getXmpp()
  if (!xmpp) return null
  const capture = captureOperation()
  let bundle: PeerBundle | null = null
  try {
    const reply = await xmpp.iqCaller.request(readRequest(peer, bundleNode(deviceId)))
    if (fingerprint !== undefined) capture.check()
    const content = itemContent(reply, 'bundle')
    if (!content) return hasSession ? null : noteMiss(peer, deviceId)
    bundle = readBundle(content, deviceId)
  } catch (error) {
    if (fingerprint !== undefined) capture.check()
    if (isItemNotFound(error)) return hasSession ? null : noteMiss(peer, deviceId)
    misses.delete(key)
    unreadable.add(key)
    if (isRefusal(error)) noteUnusableKeys(peer, deviceId)
    log.warn('omemo', 'fetch bundle failed', { jid: peer, deviceId, err: error })
    return null
  }
  if (!bundle) {
    unreadable.add(key)
    noteUnusableKeys(peer, deviceId)
    return null
  }
  unreadable.delete(key)
  unusable.delete(key)
  if (fingerprint !== undefined && verifiedDevice(peer, deviceId)?.fingerprint !== fingerprint) return null
  if (!pinDeviceIdentity(peer, deviceId, bundle.identityKey)) {
    unreadable.add(key)
    sessionErrors().set(key, 'Ключ устройства изменился. Отправка приостановлена.')
    return null
  }
  misses.delete(key)
  keylessSince.delete(peer)
  return bundle
}

function noteMiss(peer: string, deviceId: number): null {
  const key = deviceKey(peer, deviceId)
  const now = Date.now()
  const missed = misses.get(key)
  if (!keylessSince.has(peer)) keylessSince.set(peer, now)
  misses.set(key, { count: (missed?.count ?? 0) + 1, firstAt: missed?.firstAt ?? now, lastAt: now })
  if (missed) {
    unreadable.delete(key)
    log.info('omemo', 'bundle отсутствует дважды – устройство можно считать мёртвым', { jid: peer, deviceId })
  } else {
    unreadable.add(key)
    log.info('omemo', 'bundle временно отсутствует – устройство оставляем', { jid: peer, deviceId, misses: 1 })
    lookAgainLater(peer, deviceId)
  }
  keysLearned.tell()
  return null
}

/**
 * Messages may wait only for this device: once it is known to be dead, they are sent. Any other answer wakes them too,
 * since nothing else would; a lost connection only delays the second look.
 */
function lookAgainLater(peer: string, deviceId: number): void {
  const { account } = omemo
  setTimeout(() => {
    if (omemo.account !== account || !misses.has(deviceKey(peer, deviceId))) return
    if (!omemo.online) return lookAgainLater(peer, deviceId)
    void fetchBundle(peer, deviceId).then(() => announce('tremzor-omemo-device-list-changed', { account, peer }))
  }, DEAD_AFTER_MS)
}
