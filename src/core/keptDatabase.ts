import { type IDBPDatabase, openDB } from 'idb'

/**
 * The one open handle of a database: opening takes longer than writing. After a failure, or when another tab needs it
 * closed, the next call opens it anew.
 */
export function keptDatabase(
  name: string,
  makeStores: (database: IDBPDatabase) => unknown,
): () => Promise<IDBPDatabase> {
  let database: Promise<IDBPDatabase> | undefined
  const forget = () => {
    database = undefined
  }
  const open = () =>
    new Promise<IDBPDatabase>((resolve, reject) => {
      const opening = openDB(name, 1, {
        upgrade: (fresh) => void makeStores(fresh),
        blocked: () => reject(new Error('database blocked')),
        blocking(_oldVersion, _newVersion, event) {
          ;(event.target as IDBDatabase).close()
          forget()
        },
        terminated: forget,
      })
      opening.then(resolve, reject)
    })
  return () => {
    database ??= open().catch((error: unknown) => {
      forget()
      throw error
    })
    return database
  }
}
