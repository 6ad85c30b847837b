import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RoomCallPeer } from '@/cabinmedia/voice/roomCallSnapshot'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { Contact } from '@/core/session/contact'
import { forgetLastSeen, keepLastSeen, noteGoodbyes, withAwaited } from '@/music/session/absentPeople'
import type { CabinStay } from '@/music/session/cabinSession'

const room = 'music-1@groups.test'
/** By the names of those who are there, and of those who are in voice. */
const cabin = (present: string, inVoice = present): Contact => ({
  jid: room,
  name: 'Гостиная',
  mucOccupants: present.split(' '),
  mucOccupantJids: Object.fromEntries(present.split(' ').map((nick) => [nick, `${nick}@a.test`])),
  callNicks: inVoice.split(' '),
})
const shown = (contact?: Contact) => [contact?.mucOccupants?.toSorted(), contact?.callNicks?.toSorted()]

/** Whose voice is held though he isn't in the room. */
let held: string[] = []
/** Whether the voice itself knows that by now. */
let isNoted: boolean
let stay: CabinStay

beforeEach(() => {
  vi.useFakeTimers()
  isNoted = true
  const away = (nick: string): RoomCallPeer => ({
    nick,
    state: 'active',
    ...(isNoted && { away: true }),
    stream: {} as MediaStream,
  })
  vi.spyOn(roomCallManager, 'snapshot').mockImplementation(() => ({
    room,
    myNick: 'anna',
    micOn: true,
    peers: held.map(away),
  }))
  stay = {
    goodbyes: [],
    allowed: new Map([
      ['boris', true],
      ['vera', false],
    ]),
  } as unknown as CabinStay
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A server that stops: Boris talks, Vera only reads. */
function everybodyGoes(): void {
  held = ['boris']
  noteGoodbyes(stay, cabin('anna vera', 'anna'), cabin('anna boris vera', 'anna'))
  noteGoodbyes(stay, cabin('anna'), cabin('anna vera', 'anna'))
  stay.allowed.set('boris', false)
}

test('whoever went shortly before the line broke is still there, and still heard', () => {
  everybodyGoes()
  vi.advanceTimersByTime(4000)
  keepLastSeen(stay, cabin('anna'))
  expect(shown(stay.lastSeen)).toEqual([
    ['anna', 'boris', 'vera'],
    ['anna', 'boris'],
  ])
  expect(stay.lastSeen?.mucOccupantJids).toMatchObject({ boris: 'boris@a.test', vera: 'vera@a.test' })
  expect(Object.fromEntries(stay.allowed)).toEqual({ boris: true, vera: false })
})

test('whoever left long before stays away', () => {
  everybodyGoes()
  vi.advanceTimersByTime(6000)
  keepLastSeen(stay, cabin('anna'))
  expect(shown(stay.lastSeen)).toEqual([['anna'], ['anna']])
  expect(stay.allowed.get('boris')).toBe(false)
})

test('those whose voices are held are awaited for a while after the return, and nobody else', () => {
  everybodyGoes()
  keepLastSeen(stay, cabin('anna'))
  forgetLastSeen(stay)
  const seen = () => shown(withAwaited(stay, cabin('anna')))
  for (isNoted of [false, true])
    expect(seen()).toEqual([
      ['anna', 'boris'],
      ['anna', 'boris'],
    ])
  expect(shown(withAwaited(stay, cabin('anna boris')))).toEqual([
    ['anna', 'boris'],
    ['anna', 'boris'],
  ])
  held = []
  expect(seen()).toEqual([['anna'], ['anna']])
  held = ['boris']
  vi.advanceTimersByTime(23_000)
  expect(seen()).toEqual([['anna'], ['anna']])
})
