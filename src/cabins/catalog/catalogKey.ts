import { readSecret, sealSecret } from '@/core/account/secretSeal'
import { isBareJid } from '@/cabins/invites/inviteEnvelope'
import { fromBase64, toBase64 } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { keepItemAnyway } from '@/core/keptStorage'
import { readItem } from '@/core/storedItem'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

const SEALED_KEY_PREFIX = 'tremzor.room.sealedCatalogKey:'
/** Older versions kept the key there unencrypted. */
const CATALOG_KEY_PREFIX = 'tremzor.room.catalogKey.v2:'
const KEY_BYTES = 32

/** Key texts of this run by account. */
const catalogKeyCache = new Map<string, string>()

/** The device's secrets can't be read now. Another time they may. */
export class CatalogKeyUnreadable extends Error {}

/** The bare account of the address, or the signed-in one. */
export function catalogAccount(jid?: string | null): string {
  const account = bareJid(jid ?? getLocalJid())
  if (!isBareJid(account)) throw new Error('Нет аккаунта для каталога')
  return account
}

/** Stores the key, encrypted for this device. */
async function keepKeyText(account: string, text: string): Promise<void> {
  try {
    const sealed = await sealSecret(text)
    if (sealed) keepItemAnyway(SEALED_KEY_PREFIX + account, sealed)
    if (sealed && (await readSecret(sealed)) === text) return
  } catch {
    // told below
  }
  throw new Error('Ключ каталога не сохранился – повторите после освобождения места')
}

/** None only when this device has no key, not when it can't be read. */
async function readKeyText(account: string): Promise<string | undefined> {
  const cached = catalogKeyCache.get(account)
  if (cached) return cached
  let text: string | undefined
  let plain: string | null = null
  try {
    const sealed = readItem(SEALED_KEY_PREFIX + account)
    text = sealed ? await readSecret(sealed) : undefined
    if (!text) plain = localStorage.getItem(CATALOG_KEY_PREFIX + account)
  } catch (error) {
    throw new CatalogKeyUnreadable('Ключ каталога сейчас не читается', { cause: error })
  }
  if (plain) {
    text = plain
    await keepKeyText(account, plain).then(
      () => localStorage.removeItem(CATALOG_KEY_PREFIX + account),
      () => {}, // it stays where it is until there is room
    )
  }
  if (text) catalogKeyCache.set(account, text)
  return text
}

const importKey = (text: string) =>
  crypto.subtle.importKey('raw', fromBase64(text), 'AES-GCM', false, ['encrypt', 'decrypt'])

export async function catalogKeyForOpening(account: string): Promise<CryptoKey> {
  const text = await readKeyText(account)
  if (!text) throw new Error('This device has no key for the catalog')
  return importKey(text)
}

/** Draws the key when the device has none. */
export async function catalogKeyForSealing(account: string): Promise<CryptoKey> {
  let text = await readKeyText(account)
  if (!text) {
    text = toBase64(crypto.getRandomValues(new Uint8Array(KEY_BYTES)))
    await keepKeyText(account, text)
    catalogKeyCache.set(account, text)
  }
  return importKey(text)
}
