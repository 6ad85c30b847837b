import { afterEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { compareExceptions, compareWithNewDevice, hidePlaceFrom, useIsUninformed } from '@/media/location/hiddenFrom'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { deleteNode, forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { encryption } from '@/xmpp/ports'
import { connectPeer, makePeople, type Person } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

const [boris, clara, dora] = ['boris@kavinta.test', 'clara@kavinta.test', 'dora@kavinta.test']
const [SEALED, OPEN] = ['urn:tremzor:geo:people:1', 'urn:tremzor:geo:people:0']
const OPTIONS = forOwnDevices('max')

afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** The user's devices by number, and which others each of them trusts. */
let trust: Record<number, number[]>
let device = 0
let sealedSoFar = 0

const seal = (text: string) =>
  xml(
    'encrypted',
    { xmlns: NS.OMEMO },
    xml(
      'header',
      { sid: String(device) },
      ...[device, ...trust[device]!].map((rid) => xml('key', { rid: String(rid) })),
      xml('iv', {}, String(++sealedSoFar)),
    ),
    xml('payload', {}, text),
  )

/** One of a person's devices. What it keeps outlives that another one runs meanwhile. */
async function deviceOf(person: Person, number: number, geoDeny: string[] = []) {
  const { client, jid } = await connectPeer(person, `device${number}`)
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  }
  return {
    client,
    async runs(work: () => unknown = () => {}, { offline = false } = {}): Promise<string[]> {
      forgetAccountValues()
      device = number
      plug(encryption.isReady, () => true)
      plug(encryption.canEncrypt, () => true)
      plug(encryption.getDeviceId, () => device)
      plug(encryption.isTrusted, (_account, other) => trust[device]!.includes(other))
      plug(encryption.encryptMessage, async (_to, text) => sealAnswer(seal(text)))
      plug(encryption.decryptMessage, async (message) => message.getChild('encrypted')!.getChildText('payload'))
      vi.stubGlobal('localStorage', storage)
      useSettings.setState({ geoDeny })
      setXmpp(client)
      useSession.getState().setOnline(jid)
      if (offline) useSession.getState().setReconnecting()
      else await compareExceptions()
      await work()
      await compareExceptions()
      geoDeny = useSettings.getState().geoDeny
      return geoDeny
    },
  }
}

const openNote = (hidden: boolean, at: number) => xml('person', { xmlns: OPEN, hidden: String(hidden), at: String(at) })
const writes = (client: XmppClient, node: string, itemId: string, content: Element) =>
  publishNode(client, { node, itemId, content, options: OPTIONS, idPrefix: 'test' })

test('whom one hides from on one device is hidden from on all, and the last decision about each counts', async () => {
  trust = { 1: [2], 2: [1] }
  const [anna] = await makePeople('anna')
  const desk = await deviceOf(anna!, 1, [clara]) // chosen in an earlier version
  const phone = await deviceOf(anna!, 2)
  await desk.runs()
  expect(await phone.runs(() => hidePlaceFrom(boris, true))).toEqual([clara, boris])
  expect(await desk.runs(() => hidePlaceFrom(clara, false))).toEqual([boris])

  const away = (person: string, hidden: boolean) => [() => hidePlaceFrom(person, hidden), { offline: true }] as const
  expect(await desk.runs(...away(dora, true))).toEqual([boris, dora])
  expect(await phone.runs(...away(boris, false))).toEqual([clara])
  expect(await phone.runs()).toEqual([])
  expect(await phone.runs(() => hidePlaceFrom(dora, false))).toEqual([])
  expect(await desk.runs()).toEqual([]) // its word about Dora is the older one
})

test('nobody who only has the password shows the place to anybody: not with a note, an old one or a device', async () => {
  trust = { 1: [2], 2: [1], 3: [1, 2] }
  const [anna] = await makePeople('anna')
  const [desk, phone, thief] = [await deviceOf(anna!, 1), await deviceOf(anna!, 2), await deviceOf(anna!, 3)]
  await desk.runs(() => hidePlaceFrom(boris, false))
  const [old] = await readNotes(desk.client, SEALED)
  await phone.runs(() => hidePlaceFrom(boris, true))
  const now = Date.now()
  for (const at of [now + 60_000, now + 1e12]) {
    await writes(thief.client, OPEN, boris, openNote(false, at))
    expect(await phone.runs()).toEqual([boris])
  }
  await writes(thief.client, SEALED, '1', old!.getChild('encrypted')!)
  expect(await phone.runs()).toEqual([boris])
  await thief.runs(() => hidePlaceFrom(boris, false))
  expect(await phone.runs()).toEqual([boris])
  expect(await desk.runs()).toEqual([boris])
  await desk.runs(() => deleteNode(thief.client, SEALED))
  expect(await readNotes(thief.client, SEALED)).toHaveLength(1)
})

test('devices of earlier versions are told in the clear, until none is left', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2027, 0, 1) })
  trust = { 1: [2], 2: [1] }
  const [anna] = await makePeople('anna')
  const [desk, phone] = [await deviceOf(anna!, 1), await deviceOf(anna!, 2)]
  await writes(phone.client, OPEN, clara, openNote(true, Date.now())) // as it did before its update
  await writes(phone.client, OPEN, dora, openNote(true, Date.now() + 1e9))
  expect(await desk.runs(() => hidePlaceFrom(boris, true))).toEqual([clara, boris])
  const named = async () => (await readNotes(desk.client, OPEN)).map(({ attrs }) => String(attrs.id)).toSorted()
  expect(await named()).toEqual([boris, clara, dora])
  expect(await phone.runs()).toEqual([clara, boris])
  expect(await named()).toEqual([])
  expect(await desk.runs()).toEqual([clara, boris])
})

test('a new device knows that it knows nothing, until another one has sealed for it', async () => {
  trust = { 1: [], 2: [1] }
  const [anna] = await makePeople('anna')
  const [desk, phone] = [await deviceOf(anna!, 1), await deviceOf(anna!, 2)]
  await phone.runs()
  expect(useIsUninformed.getState().yes).toBe(false)
  await desk.runs(() => hidePlaceFrom(boris, true))
  expect(await phone.runs()).toEqual([])
  expect(useIsUninformed.getState().yes).toBe(true)
  trust[1] = [2]
  await desk.runs(compareWithNewDevice)
  expect(await phone.runs()).toEqual([boris])
  expect(useIsUninformed.getState().yes).toBe(false)
})
