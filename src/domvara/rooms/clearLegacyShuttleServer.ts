let cleared = false

/** Earlier versions let people choose a server for the cabins. Once in each load of the page is enough. */
export function clearLegacyShuttleServer(storage?: Pick<Storage, 'removeItem'>): void {
  if (cleared) return
  cleared = true
  try {
    const store = storage ?? localStorage // to name it may throw already
    store.removeItem('tremzor.channels.server')
  } catch {
    // nothing reads it
  }
}
