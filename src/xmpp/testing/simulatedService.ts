import { vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { noteServerTime, readClocks } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { seededRandom } from '@/core/testing/seededRandom'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'
import type { Element } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

const FIRST_DAY = Date.parse('2026-05-01T12:00:00Z')
const DAY_MS = 24 * 3_600_000
/** Two people's messages that came closer than this may stand in any order. */
const FREE_ORDER_MS = 2000
const ROWS_SHOWN = 4

/** A service and its time, and this device with a clock of its own. */
export interface SimulatedService {
  archive: FakeArchive
  chance: (share: number) => boolean
  /** A whole number from 0 up to, but not including, this one. */
  below: (end: number) => number
  /** Lets time go by, for the service and for this device. */
  pass: (ms: number) => void
  /** This device asks for the time. */
  tellTime: () => void
  /** Takes a message into the archive; answers its id there. */
  keep: (message: Element) => string
  hasKept: (id: string) => boolean
  /** Since when, in the service's milliseconds, the archive holds the message with that id there. */
  timeOf: (place: number) => number
  /** The rows around the first message that isn't at its place in the archive; none when all are. */
  misplaced: (ids: readonly string[]) => string | undefined
}

let days = 0

/** Each simulation has a day of its own, since no clock goes back. */
export function simulateService(account: string, skew: number, seed: number): SimulatedService {
  const random = seededRandom(seed)
  const archive = fakeArchive()
  const times: number[] = []
  const places = new Map<string, number>()
  let now = FIRST_DAY + ++days * DAY_MS
  const toSecond = (time: number) => time - (time % 1000)
  archive.stampOf = (place) => new Date(toSecond(times[place]!)).toISOString()

  const service: SimulatedService = {
    archive,
    chance: (share) => random.next() < share,
    below: (end) => Math.floor(random.next() * end),
    pass: (ms) => vi.setSystemTime((now += ms) + skew),
    tellTime: () => noteServerTime(toSecond(now), readClocks()),
    keep(message) {
      const place = archive.messages.push(message) - 1
      times.push(now)
      const { id = '' } = message.attrs
      if (!places.has(id)) places.set(id, place) // one that was sent twice stands where it came first
      return String(place)
    },
    hasKept: (id) => places.has(id),
    timeOf: (place) => times[place]!,
    misplaced(ids) {
      const order = ids.map((id) => places.get(id)!)
      const writerOf = (place: number) => archive.messages[place]!.attrs.from!
      const latestOf = new Map<string, number>()
      let latest = -1
      for (const [row, place] of order.entries()) {
        const writer = writerOf(place)
        const isLate = place < latest && times[latest]! - times[place]! >= FREE_ORDER_MS
        if (isLate || place < (latestOf.get(writer) ?? -1))
          return order.slice(Math.max(0, row - ROWS_SHOWN), row + ROWS_SHOWN).join(' ')
        latest = Math.max(latest, place)
        latestOf.set(writer, place)
      }
      return undefined
    },
  }

  localStorage.clear()
  useSession.getState().reset()
  forgetAccountValues()
  service.pass(0)
  service.tellTime()
  setXmpp(archive.client)
  setLocalJid(`${account}/1`)
  useSession.getState().setOnline(`${account}/1`)
  return service
}
