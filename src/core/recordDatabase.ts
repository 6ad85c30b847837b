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
  const { store, done } = (await openDatabase()).transaction('records', 'readwrite', { durability })
  const replace = async () => {
    const changed = change(await store.get(key))
    if (changed !== undefined) await store.put(changed, key)
  }
  await Promise.all([replace(), done])
}
