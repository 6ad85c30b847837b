import { bareJid } from '@/core/jid'
import { keptDatabase } from '@/core/keptDatabase'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { AVATAR_CACHE_LIMIT, type AvatarRecord, isAvatarJid, normalizeAvatarRecord } from '@/look/avatars/avatarImage'

/** Keeps photos on the device, so that they are there at once after a restart. Losing one only costs a download. */

const openAvatarCache = keptDatabase('tremzor-profile-avatars', (database) =>
  database.createObjectStore('avatars', { keyPath: 'key' }).createIndex('ownerTime', ['owner', 'updatedAt']),
)

const readStored = async (owner: string, contact: string): Promise<unknown> =>
  (await openAvatarCache()).get('avatars', `${owner}|${contact}`)

async function writeStored(owner: string, contact: string, record: AvatarRecord): Promise<void> {
  const { store, done } = (await openAvatarCache()).transaction('avatars', 'readwrite')
  const replace = async () => {
    await store.put({ ...record, owner, key: `${owner}|${contact}` })
    const oldestFirst = await store.index('ownerTime').getAllKeys(IDBKeyRange.bound([owner], [owner, Infinity]))
    await Promise.all(oldestFirst.slice(0, -AVATAR_CACHE_LIMIT).map((key) => store.delete(key)))
  }
  await Promise.all([replace(), done])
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
