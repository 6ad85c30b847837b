import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { pngDataUrl, sha1Hex } from '@/look/avatars/avatarImage'
import { AVATAR_DATA, AVATAR_METADATA } from '@/look/avatars/avatarNodes'
import { getCachedAvatarUrl } from '@/look/avatars/avatarRun'
import { handleAvatarEvent, requestAvatar, startAvatarSync } from '@/look/avatars/avatarSync'
import { pngHeader } from '@/look/testing/pngHeader'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

const BORIS = 'boris@a.test'
const ROOM = 'club@rooms.a.test'
const png = pngHeader(64, 64)
const id = await sha1Hex(png)
const photo = pngDataUrl(toBase64(png))

/** The nodes that were asked for, but for the account's own. */
let asked: string[]
/** Runs before each answer; what it throws is the answer. */
let meanwhile: () => void

async function request(iq: Element): Promise<Element> {
  if (iq.attrs.to === 'anna@a.test') throw new Error('item-not-found')
  const node = iq.getChild('pubsub')!.getChild('items')!.attrs.node!
  asked.push(node)
  meanwhile()
  const payload =
    node === AVATAR_DATA
      ? xml('data', {}, toBase64(png))
      : xml('metadata', {}, xml('info', { id, bytes: String(png.length), type: 'image/png' }))
  return xml('iq', {}, xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node }, xml('item', { id }, payload))))
}

const announce = (from: string, change = 'items', node = AVATAR_METADATA) =>
  handleAvatarEvent(xml('message', { from }, xml('event', { xmlns: `${NS.PUBSUB}#event` }, xml(change, { node }))))

const listContacts = () =>
  useSession.getState().setContacts([
    { jid: BORIS, name: 'Борис' },
    { jid: ROOM, name: 'Клуб', kind: 'group' },
  ])

beforeEach(() => {
  asked = []
  meanwhile = () => {}
  setXmpp({ iqCaller: { request } } as unknown as XmppClient)
  startAvatarSync()
  useSession.getState().setOnline('anna@a.test/phone')
})
afterEach(() => {
  useSession.getState().reset()
  setXmpp(null)
  vi.useRealTimers()
})

it('asks nobody who answered again while texts come, and whoever did not a minute later', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  meanwhile = () => {
    throw new Error('timeout')
  }
  listContacts()
  expect(await requestAvatar(BORIS)).toBeNull()

  meanwhile = () => {}
  vi.setSystemTime(Date.now() + 60_000)
  useSession.getState().touchContact(BORIS, 'Привет', Date.now())
  await vi.waitFor(() => expect(getCachedAvatarUrl(BORIS)).toBe(photo))

  asked = []
  vi.setSystemTime(Date.now() + 600_000)
  useSession.getState().touchContact(BORIS, 'Ты где?', Date.now())
  expect(await requestAvatar(BORIS)).toBe(photo)
  expect(asked).toEqual([])
})

it('drops a fetch that announcements overtake before its download, and starts one anew', async () => {
  meanwhile = () => {
    meanwhile = () => {}
    announce(BORIS)
    announce(BORIS)
  }
  listContacts()
  await vi.waitFor(() => expect(getCachedAvatarUrl(BORIS)).toBe(photo))
  await requestAvatar(BORIS)
  expect(asked).toEqual([AVATAR_METADATA, AVATAR_METADATA, AVATAR_DATA])
})

it.each([
  ['a purge', BORIS, 'purge', AVATAR_METADATA, true, [AVATAR_METADATA]],
  ['a deletion', BORIS, 'delete', AVATAR_METADATA, true, [AVATAR_METADATA]],
  ['a room', ROOM, 'items', AVATAR_METADATA, true, []],
  ['a stranger', 'vera@a.test', 'items', AVATAR_METADATA, true, []],
  ['another node', BORIS, 'items', 'urn:test', false, []],
])('keeps the photo after the event of %s', async (_name, from, change, node, taken, queries) => {
  listContacts()
  await requestAvatar(BORIS)
  asked = []
  meanwhile = () => {
    throw new Error('item-not-found')
  }
  expect(announce(from, change, node)).toBe(taken)
  await requestAvatar(from)
  expect(asked).toEqual(queries)
  expect(getCachedAvatarUrl(BORIS)).toBe(photo)
})
