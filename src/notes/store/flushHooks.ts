interface Places {
  win?: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>
  doc?: Pick<Document, 'addEventListener' | 'removeEventListener' | 'visibilityState'>
  /** The phone puts the app to sleep; the answer, now or later, unsubscribes. */
  pause?: (flush: () => void) => (() => void) | Promise<() => void>
}

/** Flushes whenever the page may not come back. The answer ends that. */
export function installFlushHooks(flush: () => void, { win, doc, pause }: Places): () => void {
  const onHidden = () => {
    if (doc?.visibilityState === 'hidden') flush()
  }
  const run = () => flush()
  win?.addEventListener('pagehide', run)
  win?.addEventListener('beforeunload', run)
  doc?.addEventListener('visibilitychange', onHidden)
  const paused = (async () => pause?.(run))().catch(() => undefined)
  return () => {
    win?.removeEventListener('pagehide', run)
    win?.removeEventListener('beforeunload', run)
    doc?.removeEventListener('visibilitychange', onHidden)
    void paused.then((stop) => stop?.()).catch(() => {})
  }
}
