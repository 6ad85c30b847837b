import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { type KeyBatch, workerBatch } from '@/crypto/keys/workerOperations'
import type { DeviceKey } from '@/crypto/manager/encryptedElement'
import { omemo } from '@/crypto/manager/managerState'
import { sessionError } from '@/crypto/manager/sessionErrors'
import { ensureSession } from '@/crypto/manager/sessions'
import type { DeviceRef, Passing } from '@/crypto/worker/protocol'

const NO_SESSION_TEXTS = [
  'No record for device',
  'No session to encrypt',
  'No session found',
  'no record for',
  'NoSession',
]

export const isNoSessionError = (error: unknown): boolean =>
  NO_SESSION_TEXTS.some((text) => errorText(error).includes(text))

interface KeyToWrap {
  account: string
  keyB64: string
  /** Where this device caches the key, to read its own message again; none when nobody will. */
  cacheAddress: string | undefined
  group: boolean
  /** See `SealOptions`. */
  passing?: Passing
  /**
   * Given when this device's own copy of the key may be saved while the message is being sent; otherwise it is saved
   * before.
   */
  keepLater?: (keep: () => Promise<void>) => void
}

/**
 * Wraps a message's key for each device. Changed sessions are stored once, after the last device and before any key is
 * handed out. `check` runs before each device: who may read can change meanwhile.
 */
export async function wrapKeys(
  devices: readonly DeviceRef[],
  key: KeyToWrap,
  check: () => void,
): Promise<ReadonlyMap<DeviceRef, DeviceKey>> {
  const wrapped = new Map<DeviceRef, DeviceKey>()
  const withoutSession: DeviceRef[] = []
  const keepOwn = async (keys: KeyBatch) => {
    if (key.cacheAddress) await keys.cachePayloadKey(key.cacheAddress, key.keyB64)
  }
  await workerBatch(key.account, async (keys) => {
    for (const device of devices) {
      check()
      const outcome = await wrapFor(device, key, keys)
      if (outcome === 'no session') withoutSession.push(device)
      else if (outcome) wrapped.set(device, outcome)
    }
    check()
    if (!key.keepLater) await keepOwn(keys)
  })
  check()
  const keep = () =>
    workerBatch(key.account, async (keys) => {
      await keepOwn(keys)
      await keys.prepareNext([...new Set(devices.map(({ jid }) => jid))])
    })
  key.keepLater?.(() =>
    keep().catch((error: unknown) => {
      if (omemo.account !== key.account) throw error
      return keep() // the worker was restarted meanwhile, and this key exists nowhere else
    }),
  )

  // Building a session takes its own turn in the worker's queue, so it can't be done from inside the batch.
  for (const device of withoutSession) {
    const { jid, deviceId } = device
    log.warn('omemo', 'encrypt device: no session, rebuilding once', { jid, id: deviceId })
    const built = await ensureSession(jid, deviceId)
    check()
    if (!built) {
      log.warn('omemo', 'encrypt device failed', { jid, id: deviceId, err: sessionError(jid, deviceId) })
      continue
    }
    const outcome = await workerBatch(key.account, (keys) => wrapFor(device, key, keys))
    check()
    if (!outcome || outcome === 'no session') continue
    log.info('omemo', 'encrypt device: rebuilt and encrypted', { jid, id: deviceId })
    wrapped.set(device, outcome)
  }
  return wrapped
}

async function wrapFor(
  { jid, deviceId }: DeviceRef,
  { keyB64, group, passing }: KeyToWrap,
  keys: KeyBatch,
): Promise<DeviceKey | 'no session' | null> {
  try {
    const { body, prekey } = await keys.encryptKey(jid, deviceId, keyB64, passing)
    return { deviceId, prekey, bodyB64: body, ...(group && { jid }) }
  } catch (error) {
    if (isNoSessionError(error)) return 'no session'
    log.warn('omemo', 'encrypt device failed', { jid, id: deviceId, err: error })
  }
  return null
}
