/** Records that must outlive a killed browser: what goes to local storage may reach the disk a minute later. */

let database: Promise<IDBDatabase> | undefined

const forget = () => {
  database = undefined
}

/** The one open handle: opening takes longer than writing. After a failure the next call tries anew. */
function openDatabase(): Promise<IDBDatabase> {
  database ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open('tremzorchat-records', 1)
    request.onupgradeneeded = () => request.result.createObjectStore('records')
    request.onsuccess = () => {
      const opened = request.result
      opened.onclose = forget
      opened.onversionchange = () => {
        opened.close()
        forget()
      }
      resolve(opened)
    }
    request.onerror = () => reject(request.error ?? new Error('no database'))
    request.onblocked = () => reject(new Error('database blocked'))
  }).catch((error: unknown) => {
    forget()
    throw error
  })
  return database
}

/**
 * Replaces a record by what `change` makes of it, and no other tab comes in between. Where `change` answers nothing, the
 * record stays.
 */
export async function changeRecord(key: string, change: (stored: unknown) => unknown): Promise<void> {
  const transaction = (await openDatabase()).transaction('records', 'readwrite')
  await new Promise<void>((resolve, reject) => {
    const records = transaction.objectStore('records')
    const request = records.get(key) as IDBRequest<unknown>
    request.onsuccess = () => {
      const changed = change(request.result)
      if (changed !== undefined) records.put(changed, key)
    }
    const fail = () => reject(transaction.error ?? new Error('record not stored'))
    transaction.oncomplete = () => resolve()
    transaction.onerror = fail
    transaction.onabort = fail
  })
}
