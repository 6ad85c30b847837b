/** The browser's database for keys: each account's encrypted snapshot, and the key to it. */
const DATABASE = 'tremzorchat-omemo'
const VERSION = 2 // 1 had the snapshots alone, unencrypted

export type OmemoStoreName = 'snap' | 'sealKeys'

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, VERSION)
    request.onupgradeneeded = () => {
      for (const name of ['snap', 'sealKeys'] satisfies OmemoStoreName[])
        if (!request.result.objectStoreNames.contains(name)) request.result.createObjectStore(name)
    }
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(new Error('IDB open failed', { cause: request.error }))
    request.onblocked = () => reject(new Error('IDB open failed'))
  })
}

/** Without a database nothing that holds private keys is written to the browser. */
export const hasDatabase = (): boolean => typeof indexedDB !== 'undefined' && indexedDB !== null

async function inStore<T>(
  name: OmemoStoreName,
  mode: IDBTransactionMode,
  run: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const database = await openDatabase()
  try {
    return await new Promise<T>((resolve, reject) => {
      const transaction = database.transaction(name, mode)
      const request = run(transaction.objectStore(name))
      const failure = mode === 'readonly' ? 'IDB read failed' : 'OMEMO browser store write failed'
      transaction.oncomplete = () => resolve(request.result)
      transaction.onerror = () => reject(new Error(failure, { cause: transaction.error }))
      transaction.onabort = () => reject(new Error('OMEMO browser store write aborted', { cause: transaction.error }))
    })
  } finally {
    database.close()
  }
}

export const readFromDatabase = (name: OmemoStoreName, account: string): Promise<unknown> =>
  inStore(name, 'readonly', (store) => store.get(account) as IDBRequest<unknown>)

export const writeToDatabase = (name: OmemoStoreName, account: string, value: unknown): Promise<unknown> =>
  inStore(name, 'readwrite', (store) => store.put(value, account))

/** Fails when the account has a value already. */
export const addToDatabase = (name: OmemoStoreName, account: string, value: unknown): Promise<unknown> =>
  inStore(name, 'readwrite', (store) => store.add(value, account))
