import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { workerMissingSession, workerProcessPreKey } from '@/crypto/keys/workerOperations'
import { fetchBundle, noteUnusableKeys, wasFoundDeadLately } from '@/crypto/manager/bundles'
import { captureOperation, deviceKey, omemo } from '@/crypto/manager/managerState'
import { sessionErrors } from '@/crypto/manager/sessionErrors'
import { adoptVerifiedDevice, canEncryptToDevice, isVerifiedRosterDevice } from '@/crypto/trust/deviceTrust'
import type { PeerBundle } from '@/crypto/worker/protocol'

/** At most one for each device. */
const running = new Map<string, Promise<boolean>>()

function register(key: string, operation: Promise<boolean>): Promise<boolean> {
  running.set(key, operation)
  const forget = () => {
    if (running.get(key) === operation) running.delete(key)
  }
  void operation.then(forget, forget)
  return operation
}

interface Needed {
  bundle?: PeerBundle
  /** See `SealOptions`. */
  passing?: boolean
}

/**
 * Makes sure that messages can be encrypted for the device, and that it will read them however long it has been away.
 * When not, `sessionError` tells why.
 */
export async function ensureSession(jid: string, deviceId: number, needed: Needed = {}): Promise<boolean> {
  const key = deviceKey(jid, deviceId)
  const other = running.get(key)
  if (!other) return register(key, ensureSessionOnce(jid, deviceId, needed))
  if (!needed.bundle) return other
  const capture = captureOperation()
  const built = await other
  capture.check()
  return built || ensureSession(jid, deviceId, needed)
}

async function ensureSessionOnce(
  jid: string,
  deviceId: number,
  { bundle: given, passing = false }: Needed,
): Promise<boolean> {
  const { account } = omemo
  const key = deviceKey(jid, deviceId)
  const refuse = (reason: string) => {
    sessionErrors().set(key, reason)
    return false
  }
  try {
    let bundle = given
    if (isVerifiedRosterDevice(jid, deviceId)) {
      bundle ??= (await fetchBundle(jid, deviceId)) ?? undefined
      if (omemo.account !== account) return false
      if (!bundle || !adoptVerifiedDevice(jid, deviceId))
        return refuse('Не удалось подтвердить опубликованный ключ проверенного устройства.')
    }
    const missing = await workerMissingSession(account, bareJid(jid), deviceId, passing)
    if (omemo.account !== account) return false
    if (missing === 'first') {
      if (!wasFoundDeadLately(jid, deviceId)) bundle ??= (await fetchBundle(jid, deviceId)) ?? undefined
      if (omemo.account !== account) return false
      if (!bundle) return refuse('bundle не получен с сервера')
      await workerProcessPreKey(account, bareJid(jid), deviceId, bundle, { passing })
      if (omemo.account !== account) return false
      log.info('omemo', 'session ok', { jid, deviceId })
    }
    if (missing === 'next') await beginNext(jid, deviceId, { bundle, passing })
    if (omemo.account !== account) return false
    sessionErrors().delete(key)
    return true
  } catch (error) {
    log.error('omemo', 'ensureSession failed', { jid, deviceId, err: error })
    const reason = errorText(error)
    if (reason.includes('processPreKey failed')) noteUnusableKeys(jid, deviceId)
    return refuse(reason)
  }
}

/** When the keys for a device's next session couldn't be had. The steps of a call mustn't each wait for them again. */
const notBegunAt = new Map<string, number>()
const REST_MS = 60_000

/** Begins the session after one that is long. Without the device's published keys, that one goes on. */
async function beginNext(jid: string, deviceId: number, { bundle: given, passing }: Needed): Promise<void> {
  const { account } = omemo
  const key = deviceKey(jid, deviceId)
  if (Date.now() - (notBegunAt.get(key) ?? 0) < REST_MS) return
  notBegunAt.set(key, Date.now())
  try {
    const bundle = given ?? (await fetchBundle(jid, deviceId, undefined, true))
    if (!bundle || omemo.account !== account) return
    await workerProcessPreKey(account, bareJid(jid), deviceId, bundle, { refresh: true, passing })
    notBegunAt.delete(key)
    log.info('omemo', 'next session begun', { jid, deviceId, passing })
  } catch (error) {
    log.warn('omemo', 'next session not begun', { jid, deviceId, err: error })
  }
}

/** Rebuilds the session from the device's published keys. The old one still reads what was sent under it. */
export function refreshSession(peer: string, deviceId: number): Promise<boolean> {
  const key = deviceKey(peer, deviceId)
  return register(key, refreshAfter(running.get(key), peer, deviceId))
}

async function refreshAfter(other: Promise<boolean> | undefined, peer: string, deviceId: number): Promise<boolean> {
  const { account } = omemo
  const key = deviceKey(peer, deviceId)
  try {
    await other
    const bundle = await fetchBundle(peer, deviceId)
    if (!bundle || omemo.account !== account || !omemo.online || !canEncryptToDevice(peer, deviceId)) return false
    await workerProcessPreKey(account, peer, deviceId, bundle, { refresh: true })
    sessionErrors().delete(key)
    return true
  } catch (error) {
    sessionErrors().set(key, errorText(error))
    return false
  }
}
