import { vi } from 'vitest'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { type KeyDevice, KeyFamily, keysAlone } from '@/shell/testing/keyFamily'

/*
 * Whatever people do, each text opens at once on every other device, and the keys that are kept for that stay few. Only
 * keys live here, so that a month takes a second: see `keyFamily.ts`.
 */

vi.mock('@/crypto/ratchet/primitives', () => import('@/shell/testing/quickPrimitives'))
vi.mock('@/crypto/payload/omemoPayload', () => ({ decryptOmemoPayload: () => '' }))

const HOUR = 3_600_000
const MOMENT = 15_000
/** All sessions with a device are written anew with each message to it. */
const RECORD_LIMIT = 250_000

const looksAtOthers = ({ showsPlace }: KeyDevice) => !showsPlace

async function begin(): Promise<Life<KeyDevice>> {
  const family = new KeyFamily()
  for (const name of ['anna1', 'boris1', 'boris2']) await family.add(name)
  family.devices[0]!.showsPlace = true
  let longestRecord = 0

  /** Now and then, for a moment: then the phone is locked, and the program stops at once. */
  const looksIn =
    (andThen: (device: KeyDevice) => unknown) =>
    async (device: KeyDevice, { pick }: Choice) => {
      for (let times = pick([1, 5, 15]); times > 0; times--) {
        device.isOpen = true
        await family.catchUp(device)
        await family.pass(MOMENT)
        await andThen(device)
        device.isOpen = false
        if (times > 1) await family.pass(4 * HOUR)
      }
    }
  const showsPlace = async (device: KeyDevice) => {
    for (const friend of family.friendsOf(device)) await family.signal(device, friend)
  }

  const steps: Record<string, Step<KeyDevice>> = {
    'hours pass:': { often: 20, who: 'all', does: (_, { pick }) => family.pass(pick([0.1, 1, 5]) * HOUR) },
    writes: { often: 20, does: (device, { pick }) => family.write([device], pick(['group', 'chat']) === 'group') },
    'all write at once': {
      often: 3,
      who: 'all',
      does: () => family.write(family.devices.filter(({ isOpen }) => isOpen)),
    },
    'shows the place': { often: 2, does: (device) => void (device.showsPlace = true) },
    'hides the place': { often: 2, does: (device) => void (device.showsPlace = false) },
    leaves: { often: 5, does: (device) => void (device.isOpen = false) },
    'comes back': {
      often: 5,
      may: ({ isOpen }) => !isOpen,
      does: async (device) => {
        device.isOpen = true
        await family.catchUp(device)
      },
    },
    'is written to before the archive is read': {
      often: 3,
      may: ({ isOpen }) => !isOpen,
      does: async (device, { pick }) => {
        const writer = pick(family.devices.filter((other) => other.isOpen))
        device.isOpen = true
        await family.write([writer])
        await family.catchUp(device)
      },
    },
    'looks in times:': { often: 10, may: looksAtOthers, does: looksIn(() => {}) },
    'looks in and writes times:': {
      often: 10,
      may: looksAtOthers,
      does: looksIn((device) => family.write([device])),
    },
    'looks in and shows the place times:': { often: 5, may: looksAtOthers, does: looksIn(showsPlace) },
    calls: {
      often: 3,
      does: async (device) => {
        for (const friend of family.friendsOf(device).filter(({ isOpen }) => isOpen))
          for (let n = 0; n < 4; n++) {
            await family.signal(device, friend, true)
            await family.signal(friend, device, true)
          }
      },
    },
    'show each other their places times:': {
      often: 5,
      does: async (device, { pick }) => {
        const times = pick([1, 3, 25])
        for (const friend of family.friendsOf(device).filter(({ isOpen }) => isOpen))
          for (let n = 0; n < times; n++) {
            await family.signal(device, friend)
            if (pick([true, true, false])) await family.signal(friend, device)
          }
      },
    },
    'is killed': { often: 5, may: () => true, does: (device) => family.restart(device, { isKilled: true }) },
    restarts: { often: 3, may: () => true, does: (device) => family.restart(device) },
  }
  return {
    family,
    steps,
    gather: async () => {
      for (let n = 0; n < 2; n++) await family.write(family.devices)
      longestRecord = family.longestRecord()
    },
    faults: () => (longestRecord > RECORD_LIMIT ? [`the sessions with a device take ${longestRecord} characters`] : []),
  }
}

lives('each text opens on every device', begin, 2, keysAlone)
