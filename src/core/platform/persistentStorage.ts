import { log } from '@/core/log/logger'

/** Asks the browser to keep what the program stores here, keys above all, when the disk runs full. */
export async function askPersistentStorage(): Promise<boolean> {
  const storage = typeof navigator === 'undefined' ? undefined : navigator.storage
  if (typeof storage?.persist !== 'function') return false
  try {
    if (await storage.persisted()) return true
    const granted = await storage.persist()
    log.info('app', 'устойчивое хранилище', { granted })
    return granted
  } catch {
    return false
  }
}
