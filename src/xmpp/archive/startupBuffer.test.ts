import { xml } from '@xmpp/client-core'
import { expect, test } from 'vitest'
import { createLiveStanzaBuffer, liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'

const client = () => ({}) as XmppClient
const stanza = (id: number, text = '') => xml('message', { id: String(id) }, text)

test('messages leave in order, also those that come while others are being handled', async () => {
  const handled: string[] = []
  const owner = client()
  const buffer = createLiveStanzaBuffer(
    owner,
    () => true,
    (message: Element) => {
      if (handled.length === 0) buffer.defer(stanza(3))
      handled.push(message.attrs.id!)
      return handled.length === 2 ? Promise.reject(new Error('bad')) : Promise.resolve()
    },
  )
  buffer.defer(stanza(1))
  buffer.defer(stanza(2))
  const opened = liveStanzaBufferOf(owner)
  expect(await buffer.finish(true)).toEqual({ overflowed: true })
  expect(handled).toEqual(['1', '2', '3'])
  expect(await opened).toBe(true)
  expect(liveStanzaBufferOf(owner)).toBeUndefined()
  expect(buffer.defer(stanza(4))).toBe(false)
})

test('it is bounded by number and by size, and a lost connection empties it', async () => {
  let current = true
  const handled: Element[] = []
  const buffer = createLiveStanzaBuffer(
    client(),
    () => current,
    (message) => Promise.resolve(void handled.push(message)),
  )
  for (let i = 0; i < 257; i++) buffer.defer(stanza(i))
  current = false
  expect(await buffer.finish(true)).toEqual({ overflowed: true })
  expect(handled).toEqual([])
  expect(buffer.defer(stanza(1))).toBe(true)

  const small = createLiveStanzaBuffer(
    client(),
    () => true,
    () => Promise.resolve(),
  )
  small.defer(stanza(1, 'x'.repeat(1024 * 1024)))
  expect(await small.finish(true)).toEqual({ overflowed: true })
})
