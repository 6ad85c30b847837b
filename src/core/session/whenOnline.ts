import { useSession } from '@/core/session/sessionStore'

/** Settles with the next connection, or at once while there is one; also as soon as nobody wants it any more. */
export function whenOnline(isWanted: () => boolean): Promise<void> {
  const isOver = () => useSession.getState().conn === 'online' || !isWanted()
  if (isOver()) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = useSession.subscribe(() => {
      if (!isOver()) return
      stop()
      resolve()
    })
  })
}
