import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { pngDataUrl, sha1Hex } from '@/look/avatars/avatarImage'
import { AVATAR_DATA, AVATAR_METADATA, publishAvatarNode } from '@/look/avatars/avatarNodes'
import { getCachedAvatarUrl } from '@/look/avatars/avatarRun'
import { handleAvatarEvent, requestAvatar, startAvatarSync } from '@/look/avatars/avatarSync'
import { pngHeader } from '@/look/testing/pngHeader'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { eventTakers } from '@/xmpp/ports'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, type Peer, type Person, serviceUrl } from '@/xmpp/testing/people'

beforeEach(() => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  startAvatarSync()
  onTestFinished(eventTakers.join(handleAvatarEvent))
})
afterEach(() => disconnectXmpp())

async function signIn({ name, password }: Person): Promise<void> {
  await connectXmpp({ user: name, password })
  await vi.waitFor(() => expect(useSession.getState()).toMatchObject({ conn: 'online' }))
}

/** Publishes a picture of this width; `info` replaces what its metadata says. */
async function publishPhoto({ client }: Peer, width: number, info: Record<string, string> = {}): Promise<string> {
  const png = pngHeader(width, width)
  const id = await sha1Hex(png)
  const base64 = toBase64(png)
  const data = xml('data', { xmlns: AVATAR_DATA }, `${base64.slice(0, 40)}\n${base64.slice(40)}`)
  await publishAvatarNode(client, AVATAR_DATA, id, data, () => {})
  const about = { id, bytes: String(png.length), type: 'image/png', ...info }
  const metadata = xml('metadata', { xmlns: AVATAR_METADATA }, xml('info', about))
  await publishAvatarNode(client, AVATAR_METADATA, about.id, metadata, () => {})
  return pngDataUrl(base64)
}

test("follows a contact's photo, and shows nothing that isn't what was announced", async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  const peer = await connectPeer(boris)
  const first = await publishPhoto(peer, 64)
  await signIn(anna)
  await vi.waitFor(() => expect(getCachedAvatarUrl(boris.jid)).toBe(first))

  const wrongs: Record<string, string>[] = [
    { id: 'a'.repeat(40) },
    { bytes: '65' },
    { type: 'image/jpeg' },
    { url: 'https://a.test' },
    { width: '900' },
  ]
  for (const wrong of wrongs) {
    await publishPhoto(peer, 65, wrong)
    await requestAvatar(boris.jid, true) // may give way to the one that the announcement starts
    await requestAvatar(boris.jid, true)
    expect(getCachedAvatarUrl(boris.jid), JSON.stringify(wrong)).toBe(first)
  }

  const second = await publishPhoto(peer, 66)
  await vi.waitFor(() => expect(getCachedAvatarUrl(boris.jid)).toBe(second))
  await publishAvatarNode(
    peer.client,
    AVATAR_METADATA,
    'current',
    xml('metadata', { xmlns: AVATAR_METADATA }),
    () => {},
  )
  await vi.waitFor(() => expect(getCachedAvatarUrl(boris.jid)).toBeNull())
})

test('asks no space again within a minute, and only for contacts', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  await signIn(anna)
  await vi.waitFor(() => expect(useSession.getState().contacts).toHaveLength(1))
  await requestAvatar(boris.jid)
  const request = vi.spyOn(getXmpp()!.iqCaller, 'request')
  useSession.getState().touchContact(boris.jid, 'Привет', Date.now())
  await Promise.all([requestAvatar(boris.jid), requestAvatar('stranger@a.test', true)])
  expect(request).not.toHaveBeenCalled()
})

test('a photo of one account is not shown to the next', async () => {
  const [anna, boris, vera] = (await makePeople('anna', 'boris', 'vera')) as [Person, Person, Person]
  const photo = await publishPhoto(await connectPeer(boris), 64)
  await signIn(anna)
  await vi.waitFor(() => expect(getCachedAvatarUrl(boris.jid)).toBe(photo))
  const late = requestAvatar(boris.jid, true)
  useSession.getState().setOnline(vera.jid)
  expect(getCachedAvatarUrl(boris.jid)).toBeNull()
  expect(await late).toBeNull()
})

test('takes over a node that another program made with other rules', async () => {
  const [anna] = (await makePeople('anna')) as [Person]
  const peer = await connectPeer(anna)
  const { client } = peer
  await client.iqCaller.set(
    xml(
      'pubsub',
      { xmlns: 'http://jabber.org/protocol/pubsub' },
      xml(
        'publish',
        { node: AVATAR_METADATA },
        xml('item', { id: 'old' }, xml('metadata', { xmlns: AVATAR_METADATA })),
      ),
      xml(
        'publish-options',
        {},
        xml(
          'x',
          { xmlns: 'jabber:x:data', type: 'submit' },
          xml('field', { var: 'FORM_TYPE' }, xml('value', {}, 'http://jabber.org/protocol/pubsub#publish-options')),
          xml('field', { var: 'pubsub#access_model' }, xml('value', {}, 'open')),
        ),
      ),
    ),
  )
  await publishPhoto(peer, 64)
  const [stranger] = (await makePeople('stranger')) as [Person]
  const other = await connectPeer(stranger)
  const read = xml('pubsub', { xmlns: 'http://jabber.org/protocol/pubsub' }, xml('items', { node: AVATAR_METADATA }))
  await expect(other.client.iqCaller.get(read, anna.jid)).rejects.toMatchObject({ condition: 'forbidden' })
})
