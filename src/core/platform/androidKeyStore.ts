import type { PlatformBridge, StoredSnapshot } from '@/core/platform/bridgeTypes'
import { isIdentityKeyPair } from '@/core/platform/identityKeyPair'
import { isNativeAndroid, nativePlugin, stopPluginCallLog } from '@/core/platform/nativeRuntime'
import { taskQueue } from '@/core/taskQueue'

/** The Android app's store for the key state of each account. Its answers are checked. */
export interface OmemoStore {
  load(request: { account: string }): Promise<unknown>
  save(request: { account: string; snapshot: StoredSnapshot }): Promise<unknown>
}

/** What the plugin itself may say. */
const PLUGIN_ERRORS = ['OMEMO_KEY_UNAVAILABLE', 'OMEMO_STORE_DAMAGED', 'OMEMO_STORE_FULL']
const MAX_DEVICE_ID = 0x7fffffff

const inOrder = taskQueue()

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (!value || typeof value !== 'object') return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

function isStoredSnapshot(value: unknown): value is StoredSnapshot {
  if (!isPlainObject(value) || !isIdentityKeyPair(value.identityKeyPair)) return false
  const { __seq: sequence, deviceId } = value
  return isCount(sequence) && isCount(deviceId) && deviceId >= 1 && deviceId <= MAX_DEVICE_ID
}

/** The account as the store's key; none for a text that can't be one. */
function normalizeStoreAccount(account: unknown): string | undefined {
  if (typeof account !== 'string') return undefined
  const key = account.trim().toLowerCase()
  return key && key.length <= 3071 && !/[\s/\p{Cc}]/u.test(key) ? key : undefined
}

/** A copy in plain JSON. Nothing may be dropped or bent on the way: a damaged key state can't be repaired. */
function storableCopy(snapshot: unknown): StoredSnapshot | undefined {
  if (!isStoredSnapshot(snapshot)) return undefined
  try {
    const text = JSON.stringify(snapshot, (_key, value: unknown) => {
      const kept = value === null || ['string', 'boolean', 'object'].includes(typeof value) || Number.isFinite(value)
      if (!kept) throw new TypeError('not storable')
      return value
    })
    const copy: unknown = JSON.parse(text)
    return isStoredSnapshot(copy) ? copy : undefined
  } catch {
    return undefined
  }
}

function keyStore(): OmemoStore | undefined {
  if (!isNativeAndroid()) return undefined
  stopPluginCallLog()
  return nativePlugin<OmemoStore>('OmemoStore')
}

const pluginError = (code: unknown) => PLUGIN_ERRORS.find((known) => known === code) ?? 'OMEMO_NATIVE_ERROR'

const pathOf = (answer: Record<string, unknown>) => (typeof answer.path === 'string' ? { path: answer.path } : {})

export const omemoLoad: Required<PlatformBridge>['omemoLoad'] = async (account) => {
  const refused = (error: string, path = {}) => ({ ok: false, snapshot: null, error, ...path })
  const key = normalizeStoreAccount(account)
  if (!key) return refused('OMEMO_INVALID_ACCOUNT')
  const store = keyStore()
  if (!store) return refused('OMEMO_UNAVAILABLE')
  try {
    const answer = await inOrder(() => store.load({ account: key }))
    if (!isPlainObject(answer)) return refused('OMEMO_INVALID_RESPONSE')
    const path = pathOf(answer)
    if (answer.ok === false) return refused(pluginError(answer.error), path)
    const { snapshot } = answer
    if (answer.ok !== true || (snapshot !== null && !isStoredSnapshot(snapshot)))
      return refused('OMEMO_INVALID_RESPONSE', path)
    return { ok: true, snapshot, ...path }
  } catch {
    return refused('OMEMO_NATIVE_LOAD_FAILED')
  }
}

export const omemoSave: Required<PlatformBridge>['omemoSave'] = async (account, snapshot) => {
  const refused = (error: string, path = {}) => ({ ok: false, error, ...path })
  const copy = storableCopy(snapshot)
  const key = normalizeStoreAccount(account)
  if (!key) return refused('OMEMO_INVALID_ACCOUNT')
  if (!copy) return refused('OMEMO_INVALID_SNAPSHOT')
  const store = keyStore()
  if (!store) return refused('OMEMO_UNAVAILABLE')
  try {
    const answer = await inOrder(() => store.save({ account: key, snapshot: copy }))
    if (!isPlainObject(answer)) return refused('OMEMO_INVALID_RESPONSE')
    const path = pathOf(answer)
    if (answer.ok === false) return refused(pluginError(answer.error), path)
    const { bytes } = answer
    if (answer.ok !== true || (bytes !== undefined && !isCount(bytes))) return refused('OMEMO_INVALID_RESPONSE', path)
    return { ok: true, bytes, ...path }
  } catch {
    return refused('OMEMO_NATIVE_SAVE_FAILED')
  }
}
