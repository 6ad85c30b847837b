import { expect, it, vi } from 'vitest'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { startAvatarEvolution } from '@/passport/levels/evolutionLoop'
import { avatarEvolutionStore } from '@/passport/levels/evolutionStore'
import { evolutionToday, levelProgress, parseEvolutionSelf } from '@/passport/levels/levelTable'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { control, makePeople, serviceUrl } from '@/xmpp/testing/people'

/** Contacts are asked about a second after they came. */
const PATIENCE = 15_000

it('a visit counts once a day, and contacts show the levels that their server counts', async () => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const [anna, boris] = await makePeople('anna', 'boris')
  await control('xp', `${anna!.name} 1438`)
  await control('xp', `${boris!.name} 5400`)
  startAvatarEvolution()
  await connectXmpp({ user: anna!.name, password: anna!.password })
  await vi.waitFor(
    () =>
      expect(avatarEvolutionStore.getState()).toMatchObject({
        owner: anna!.jid,
        status: 'ready',
        snapshot: { xp: 1440, level: 16, login: true, chat: false, day: evolutionToday() },
      }),
    PATIENCE,
  )
  const level = () => contactByJid(useSession.getState().contacts, boris!.jid)?.profileLevel
  await vi.waitFor(() => expect(level()).toBe(25), PATIENCE)
  // Who lets himself be seen later on is asked about soon, not with the next round.
  for (const [subscription, shown] of [
    ['none', undefined],
    ['both', 25],
  ] as const) {
    useSession.getState().setContacts([{ jid: boris!.jid, name: 'Борис', subscription }])
    await vi.waitFor(() => expect(level()).toBe(shown), PATIENCE)
  }
  await disconnectXmpp()
})

it.each([
  [0, 1, 12],
  [1440, 16, 210],
  [5400, 25, 0],
  [-5, 1, 12],
  [2.5, 1, 12],
])('%d points: level %d', (xp, level, remaining) => {
  expect(levelProgress(xp)).toMatchObject({ level, remaining })
})

const own = { day: '2026-12-26', xp: '1440', level: '16', login: '1', chat: '0' }

it('takes no record that contradicts itself', () => {
  expect(parseEvolutionSelf(own)).toMatchObject({ xp: 1440, login: true, chat: false })
  for (const wrong of [
    { day: '2026-02-30' },
    { xp: '01440' },
    { xp: '1e3' },
    { level: '15' },
    { login: '2' },
    { chat: undefined },
  ])
    expect(parseEvolutionSelf({ ...own, ...wrong })).toBeNull()
  expect(evolutionToday(Date.parse('2026-12-26T21:30:00Z'))).toBe('2026-12-27')
})
