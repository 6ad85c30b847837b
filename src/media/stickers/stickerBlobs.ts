/** The pictures of stickers, kept on this device by their keys. */

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('tremzorchat-stickers', 1)
    request.onupgradeneeded = () => {
      if (!request.result.objectStoreNames.contains('blobs')) request.result.createObjectStore('blobs')
    }
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('idb open failed'))
  })
}

/** Opens the database for one request only: an open handle would hold up whoever wants to delete it. */
async function withBlobs<T>(mode: IDBTransactionMode, ask: (blobs: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const database = await openDatabase()
  try {
    return await new Promise<T>((resolve, reject) => {
      const transaction = database.transaction('blobs', mode)
      const request = ask(transaction.objectStore('blobs'))
      const fail = () => reject(transaction.error ?? new Error('idb request failed'))
      transaction.oncomplete = () => resolve(request.result)
      transaction.onerror = fail
      transaction.onabort = fail
    })
  } finally {
    database.close()
  }
}

export const putStickerBlob = async (key: string, blob: Blob): Promise<void> => {
  await withBlobs('readwrite', (blobs) => blobs.put(blob, key))
}

export const readStickerBlob = (key: string): Promise<Blob | undefined> =>
  withBlobs('readonly', (blobs) => blobs.get(key) as IDBRequest<Blob | undefined>)

export const deleteStickerBlob = (key: string): Promise<undefined> =>
  withBlobs('readwrite', (blobs) => blobs.delete(key))

/** Never rejects: what stays only takes room. */
export async function deleteStickerBlobs(keys: readonly string[]): Promise<void> {
  for (const key of keys) await deleteStickerBlob(key).catch(() => {})
}
