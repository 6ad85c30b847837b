import { serverNow } from '@/core/serverTime'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import type { StartupBuffer } from '@/xmpp/ports'

const LIVE_BUFFER_MAX_STANZAS = 256
const LIVE_BUFFER_MAX_BYTES = 2 * 1024 * 1024

/** Resolves with whether the buffer finished ready; registered while the buffer is open. */
const liveStanzaBuffers = new WeakMap<XmppClient, Promise<boolean>>()

export const liveStanzaBufferOf = (client: XmppClient): Promise<boolean> | undefined => liveStanzaBuffers.get(client)

/**
 * Holds encrypted messages back until the keys are open, then hands them on in the order of their arrival.
 * What doesn't fit is dropped: the archive brings it back.
 */
export function createLiveStanzaBuffer(
  client: XmppClient,
  isCurrent: () => boolean,
  handle: (stanza: Element, arrivedAt: number) => Promise<void>,
): StartupBuffer {
  let state: 'opening' | 'draining' | 'ready' | 'closed' = 'opening'
  let queue: { stanza: Element; size: number; arrivedAt: number }[] = []
  let bytes = 0
  let overflowed = false
  let resolve = (_ready: boolean) => {}
  const promise = new Promise<boolean>((settle) => (resolve = settle))
  liveStanzaBuffers.set(client, promise)

  return {
    defer(stanza) {
      if (state === 'ready') return false
      if (state === 'closed') return true
      const size = stanza.toString().length * 2
      if (queue.length >= LIVE_BUFFER_MAX_STANZAS || bytes + size > LIVE_BUFFER_MAX_BYTES) {
        overflowed = true
        return true
      }
      queue.push({ stanza, size, arrivedAt: serverNow() })
      bytes += size
      return true
    },
    async finish(ready) {
      if (state !== 'opening') return { overflowed }
      state = 'draining'
      while (isCurrent()) {
        const next = queue.shift()
        if (!next) break
        bytes -= next.size
        try {
          await handle(next.stanza, next.arrivedAt)
        } catch {
          overflowed = true
        }
      }
      queue = []
      state = isCurrent() ? 'ready' : 'closed'
      liveStanzaBuffers.delete(client)
      resolve(ready && isCurrent())
      return { overflowed }
    },
  }
}
