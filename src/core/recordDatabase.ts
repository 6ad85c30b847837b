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

async function inRecords<T>(mode: IDBTransactionMode, ask: (records: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const transaction = (await openDatabase()).transaction('records', mode)
  return new Promise<T>((resolve, reject) => {
    const request = ask(transaction.objectStore('records'))
    const fail = () => reject(transaction.error ?? new Error('record not stored'))
    transaction.oncomplete = () => resolve(request.result)
    transaction.onerror = fail
    transaction.onabort = fail
  })
}

export const readRecord = (key: string): Promise<unknown> =>
  inRecords('readonly', (records) => records.get(key) as IDBRequest<unknown>)

export const writeRecord = async (key: string, value: unknown): Promise<void> => {
  await inRecords('readwrite', (records) => records.put(value, key))
}
