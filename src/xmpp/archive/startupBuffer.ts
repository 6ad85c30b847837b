import { bareJid } from '@/core/jid'
import { notePutOff } from '@/core/places/messagePlaces'
import { serverNow } from '@/core/serverTime'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { chatOf } from '@/xmpp/receiving/messageElement'
import { unwrapCarbon } from '@/xmpp/session/carbons'

const LIVE_BUFFER_MAX_STANZAS = 256
const LIVE_BUFFER_MAX_BYTES = 2 * 1024 * 1024

/** Resolves when a client's buffer is finished, with whether the keys are loaded. */
const liveStanzaBuffers = new WeakMap<XmppClient, Promise<boolean>>()

export const liveStanzaBufferOf = (client: XmppClient): Promise<boolean> | undefined => liveStanzaBuffers.get(client)

/**
 * Notes when a buffered message arrived: an own message that is sent meanwhile comes after it. In rooms, the room's
 * echo tells the order.
 */
function noteWaiting(stanza: Element, arrivedAt: number): () => void {
  if (stanza.attrs.type === 'groupchat') return () => {}
  const me = getLocalJid()
  return notePutOff(chatOf(unwrapCarbon(stanza, me)?.message ?? stanza, bareJid(me)), arrivedAt)
}

/** Holds encrypted messages back until the keys are loaded. */
export interface StartupBuffer {
  /** Whether the buffer took the message. */
  defer(message: Element): boolean
  finish(ready: boolean): Promise<{ overflowed: boolean }>
}

interface Waiting {
  stanza: Element
  size: number
  arrivedAt: number
  noteHandled: () => void
}

/**
 * Passes the buffered messages on in the order of their arrival. What doesn't fit is dropped: the archive brings it
 * back.
 */
export function createLiveStanzaBuffer(
  client: XmppClient,
  isCurrent: () => boolean,
  handle: (stanza: Element, arrivedAt: number) => Promise<void>,
): StartupBuffer {
  let state: 'opening' | 'draining' | 'ready' | 'closed' = 'opening'
  let queue: Waiting[] = []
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
      const arrivedAt = serverNow()
      queue.push({ stanza, size, arrivedAt, noteHandled: noteWaiting(stanza, arrivedAt) })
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
        next.noteHandled()
      }
      for (const { noteHandled } of queue) noteHandled()
      queue = []
      state = isCurrent() ? 'ready' : 'closed'
      liveStanzaBuffers.delete(client)
      resolve(ready && isCurrent())
      return { overflowed }
    },
  }
}
