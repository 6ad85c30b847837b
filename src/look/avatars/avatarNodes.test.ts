import { expect, it } from 'vitest'
import { AVATAR_DATA, publishAvatarNode } from '@/look/avatars/avatarNodes'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'

it('waits for a photo on a line that the server slows down', async () => {
  const needed = 15_000 // 100 KB at 10 kB/s, with some for the way
  const request = (_iq: unknown, limit: number) =>
    limit > needed ? Promise.resolve() : Promise.reject(new Error('timeout'))
  const client = { iqCaller: { request } } as unknown as XmppClient
  await expect(publishAvatarNode(client, AVATAR_DATA, 'x', xml('data'), () => {})).resolves.toBeUndefined()
})
