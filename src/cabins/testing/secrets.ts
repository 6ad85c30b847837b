import { emptyDatabases } from '@/core/testing/emptyDatabases'

/** A device without secrets, whose storage for them works. */
export function testSecrets(): void {
  localStorage.clear()
  emptyDatabases()
}
