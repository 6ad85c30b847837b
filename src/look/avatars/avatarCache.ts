import { bareJid } from '@/core/jid'
import { keptDatabase } from '@/core/keptDatabase'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { AVATAR_CACHE_LIMIT, type AvatarRecord, isAvatarJid, normalizeAvatarRecord } from '@/look/avatars/avatarImage'

/** Keeps photos on the device, so that they are there at once after a restart. Losing one only costs a download. */

export const openAvatarCache = keptDatabase('tremzor-profile-avatars', (database) =>
  database.createObjectStore('avatars', { keyPath: 'key' }).createIndex('ownerTime', ['owner', 'updatedAt']),
)

async function readStored(owner: string, contact: string): Promise<unknown> {
  const transaction = (await openAvatarCache()).transaction('avatars')
  return new Promise((resolve, reject) => {
    const request = transaction.objectStore('avatars').get(`${owner}|${contact}`)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(new Error('cache unavailable', { cause: request.error }))
  })
}

async function writeStored(owner: string, contact: string, record: AvatarRecord): Promise<void> {
  const transaction = (await openAvatarCache()).transaction('avatars', 'readwrite')
  const store = transaction.objectStore('avatars')
  store.put({ ...record, owner, key: `${owner}|${contact}` })
  const oldestFirst = store.index('ownerTime').getAllKeys(IDBKeyRange.bound([owner], [owner, Infinity]))
  oldestFirst.onsuccess = () => {
    for (const key of oldestFirst.result.slice(0, -AVATAR_CACHE_LIMIT)) store.delete(key)
  }
  await new Promise<unknown>((resolve) => {
    for (const end of ['complete', 'error', 'abort']) transaction.addEventListener(end, resolve)
  })
}

/** Owner and contact, if both can have a photo. */
function placeOf(owner: string, contact: string): [owner: string, contact: string] | undefined {
  const place: [string, string] = [bareJid(owner.trim()), bareJid(contact.trim())]
  return place.every(isAvatarJid) ? place : undefined
}

/** What the device knows of a contact's photo. Never rejects. */
export async function loadCachedAvatar(owner: string, contact: string): Promise<AvatarRecord | undefined> {
  const place = placeOf(owner, contact)
  if (!place) return undefined
  try {
    const bridge = platformBridge()
    return normalizeAvatarRecord(
      await (bridge?.avatarCacheLoad ? bridge.avatarCacheLoad(...place) : readStored(...place)),
    )
  } catch {
    return undefined
  }
}

/** Never rejects. */
export async function saveCachedAvatar(owner: string, contact: string, record: AvatarRecord): Promise<void> {
  const place = placeOf(owner, contact)
  const clean = normalizeAvatarRecord(record)
  if (!place || !clean) return
  try {
    const bridge = platformBridge()
    await (bridge?.avatarCacheSave ? bridge.avatarCacheSave(...place, clean) : writeStored(...place, clean))
  } catch {
    // It is fetched again.
  }
}
