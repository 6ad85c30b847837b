import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'

/** A device without secrets, whose storage for them works. */
export function testSecrets(): void {
  localStorage.clear()
  vi.stubGlobal('indexedDB', new IDBFactory())
}
