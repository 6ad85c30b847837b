import { afterEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { compareExceptions, hidePlaceFrom } from '@/media/location/hiddenFrom'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { connectPeer, makePeople, type Peer, type Person } from '@/xmpp/testing/people'

const [boris, clara, dora] = ['boris@kavinta.test', 'clara@kavinta.test', 'dora@kavinta.test']

afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  vi.unstubAllGlobals()
})

/** One of a person's devices. What it keeps outlives that another one runs meanwhile. */
async function device(person: Person, name: string, geoDeny: string[] = []) {
  const { client, jid }: Peer = await connectPeer(person, name)
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  }
  return {
    async runs(work: () => void = () => {}, { offline = false } = {}): Promise<string[]> {
      forgetAccountValues()
      vi.stubGlobal('localStorage', storage)
      useSettings.setState({ geoDeny })
      setXmpp(client)
      useSession.getState().setOnline(jid)
      if (offline) useSession.getState().setReconnecting()
      else await compareExceptions()
      work()
      await compareExceptions()
      geoDeny = useSettings.getState().geoDeny
      return geoDeny
    },
  }
}

test('whom one hides from on one device is hidden from on all, and the last decision about each counts', async () => {
  const [anna] = await makePeople('anna')
  const desk = await device(anna!, 'desk', [clara]) // chosen in an earlier version
  const phone = await device(anna!, 'phone')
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
