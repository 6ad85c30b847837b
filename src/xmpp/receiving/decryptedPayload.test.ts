import { expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { xml } from '@/xmpp/client/createXmppClient'
import { encryption, roomInvites } from '@/xmpp/ports'
import { readDecryptedText } from '@/xmpp/receiving/decryptedPayload'
import { readEnvelope } from '@/xmpp/receiving/envelope'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, room] = ['anna@kavinta.test', 'boris@kavinta.test', 'music-1@groups.kavinta.test']

test.each([
  ["a friend's device", boris, anna, true],
  ["a friend's device that was refused", boris, anna, false],
  ['an own device', anna, boris, true],
  ['an own device that was refused', anna, boris, false],
])('a cabin is named, and opened to the invited, by %s or not at all', async (_device, from, to, isTrusted) => {
  const keep = vi.fn(async () => {})
  plug(roomInvites.keep, keep)
  plug(roomInvites.authenticate, () => ({ room, name: 'Соната', issuedAt: 1 }))
  plug(encryption.isRefusedWriting, (_sender, device) => device === 7 && !isTrusted)
  const sealed = xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid: '7' }))
  const options = { meBare: anna, occasion: 'live' } as const
  const envelope = readEnvelope(xml('message', { type: 'chat', from, to, id: 'a' }, sealed), options)!
  const opened = await readDecryptedText(`${NS.ROOM_INVITE}\n{}`, envelope, options, async () => ({ kind: 'consumed' }))
  expect(opened).toEqual({
    text: 'Тре! Жду тебя в каюте «Соната»',
    ...(isTrusted && from === boris && { cabinInvite: { room, issuedAt: 1 } }),
  })
  expect(keep).toHaveBeenCalledTimes(isTrusted ? 1 : 0)
})
