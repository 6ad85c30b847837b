import { cabinDiagnostics } from '@/cabins/journal/cabinDiagnostics'
import { toBase64 } from '@/core/bytes'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { webSaveFile } from '@/core/platform/webSaveFile'

/** Lets the user keep the journal as a file. Rejects when that fails, but not when he thought better of it. */
export async function saveCabinReport(): Promise<void> {
  const file = {
    dataBase64: toBase64(new TextEncoder().encode(cabinDiagnostics.report())),
    fileName: `tremzor-cabin-${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}.json`,
    mime: 'application/json',
  }
  const saved = (await platformBridge()?.saveFile?.(file)) ?? (await webSaveFile(file))
  if (!saved.ok && !saved.canceled && saved.error !== 'canceled') throw new Error(saved.error || 'not saved')
}
