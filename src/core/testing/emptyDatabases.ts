import * as databases from 'fake-indexeddb'
import { vi } from 'vitest'

// What still runs when a test is over needs them too.
for (const [name, part] of Object.entries(databases))
  if (name.startsWith('IDB'))
    Object.defineProperty(globalThis, name, { value: part, configurable: true, writable: true })

/** A browser that has databases, with nothing in them. `vi.unstubAllGlobals` takes them away. */
export const emptyDatabases = (): unknown => vi.stubGlobal('indexedDB', new databases.IDBFactory())
