import { type IDBPDatabase, openDB } from 'idb'

/** The pictures of stickers, kept on this device by their keys. */
const BLOBS = 'blobs'

/** Opens the database for one request only: an open handle would hold up whoever wants to delete it. */
async function withDatabase<T>(ask: (database: IDBPDatabase) => Promise<T>): Promise<T> {
  const database = await openDB('tremzorchat-stickers', 1, { upgrade: (fresh) => void fresh.createObjectStore(BLOBS) })
  try {
    return await ask(database)
  } finally {
    database.close()
  }
}

export const putStickerBlob = async (key: string, blob: Blob): Promise<void> => {
  await withDatabase((database) => database.put(BLOBS, blob, key))
}

export const readStickerBlob = (key: string): Promise<Blob | undefined> =>
  withDatabase((database) => database.get(BLOBS, key) as Promise<Blob | undefined>)

const deleteStickerBlob = (key: string): Promise<void> => withDatabase((database) => database.delete(BLOBS, key))

/** Never rejects: what stays only takes room. */
export async function deleteStickerBlobs(keys: readonly string[]): Promise<void> {
  for (const key of keys) await deleteStickerBlob(key).catch(() => {})
}
