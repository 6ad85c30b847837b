/**
 * The one open handle of a database: opening takes longer than writing. After a failure, or when another tab needs it
 * closed, the next call opens it anew.
 */
export function keptDatabase(name: string, makeStores: (database: IDBDatabase) => unknown): () => Promise<IDBDatabase> {
  let database: Promise<IDBDatabase> | undefined
  const forget = () => {
    database = undefined
  }
  const open = () =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(name, 1)
      request.onupgradeneeded = () => void makeStores(request.result)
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
    })
  return () => {
    database ??= open().catch((error: unknown) => {
      forget()
      throw error
    })
    return database
  }
}
