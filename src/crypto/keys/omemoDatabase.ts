import { type IDBPDatabase, openDB } from 'idb'

/** The browser's database for keys: each account's encrypted snapshot, and the key to it. */
const DATABASE = 'tremzorchat-omemo'
const VERSION = 2 // 1 had the snapshots alone, unencrypted

type OmemoStoreName = 'snap' | 'sealKeys'

const openDatabase = () =>
  new Promise<IDBPDatabase>((resolve, reject) => {
    const fail = (cause?: unknown) => reject(new Error('IDB open failed', { cause }))
    const opening = openDB(DATABASE, VERSION, {
      upgrade(database) {
        for (const name of ['snap', 'sealKeys'] satisfies OmemoStoreName[])
          if (!database.objectStoreNames.contains(name)) database.createObjectStore(name)
      },
      blocked: () => fail(),
    })
    opening.then(resolve, fail)
  })

/** Without a database nothing that holds private keys is written to the browser. */
export const hasDatabase = (): boolean => typeof indexedDB !== 'undefined' && indexedDB !== null

const failed = (what: string) => (cause: unknown) => {
  throw new Error(what, { cause })
}

async function withDatabase<T>(ask: (database: IDBPDatabase) => Promise<T>): Promise<T> {
  const database = await openDatabase()
  try {
    return await ask(database)
  } finally {
    database.close()
  }
}

export const readFromDatabase = (name: OmemoStoreName, account: string): Promise<unknown> =>
  withDatabase((database) => database.get(name, account).catch(failed('IDB read failed')))

/** `add` fails when the account has a value already. */
export const writeToDatabase = (
  name: OmemoStoreName,
  account: string,
  value: unknown,
  how: 'put' | 'add' = 'put',
): Promise<unknown> =>
  withDatabase((database) => {
    const { store, done } = database.transaction(name, 'readwrite')
    return Promise.all([
      store[how](value, account).catch(failed('OMEMO browser store write failed')),
      done.catch(failed('OMEMO browser store write aborted')),
    ])
  })
