import { keptDatabase } from '@/core/keptDatabase'

/** Records that must outlive a killed browser: what goes to local storage may reach the disk a minute later. */

const openDatabase = keptDatabase('tremzorchat-records', (database) => database.createObjectStore('records'))

/**
 * Replaces a record by what `change` makes of it, and no other tab comes in between. Where `change` answers nothing, the
 * record stays. `strict`: the disk has it then, also when the power goes; it costs a moment.
 */
export async function changeRecord(
  key: string,
  change: (stored: unknown) => unknown,
  durability: IDBTransactionDurability = 'default',
): Promise<void> {
  const transaction = (await openDatabase()).transaction('records', 'readwrite', { durability })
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
