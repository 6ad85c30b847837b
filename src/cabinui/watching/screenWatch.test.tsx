/*
 * Drives the watch through page visibility, connection and the list of sharers, with a fake
 * manager that writes down each request. The fake publishes who is watched as soon as it is asked,
 * and the watch reads that state at its next look. Most expectations compare the whole order of
 * requests and stops, so a needless one fails the test too.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { publishCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { ScreenWatch } from '@/cabinui/watching/screenWatch'
import { useSession } from '@/core/session/sessionStore'

const ACCOUNT = 'anna@kavinta.test'
const ROOM = 'music-one@groups.kavinta.test'
/**
 * A timer runs only after the waiting promise callbacks, so loading and the request behind it are
 * done by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

let visibility: DocumentVisibilityState
/** What the manager was asked for, in order. */
let asked: string[]
/**
 * Whoever is named here is refused; undefined refuses nobody.
 */
let refuses: string | undefined

const manager = {
  watch: vi.fn((nick: string) => {
    // Noted before the refusal, so failed tries count as well.
    asked.push(nick)
    if (nick === refuses) return Promise.reject(new Error('no'))
    publishCabinScreenState({ watchingNick: nick })
    return Promise.resolve()
  }),
  stopWatch: vi.fn(() => {
    asked.push('stop')
    publishCabinScreenState({ watchingNick: null })
    return Promise.resolve()
  }),
}

beforeEach(() => {
  visibility = 'visible'
  vi.spyOn(document, 'visibilityState', 'get').mockImplementation(() => visibility)
  asked = []
  refuses = undefined
  // The watch acts only for the open cabin, so the session has to report this room.
  cabinSession.snapshot.connect(() => ({ ...NO_CABIN, room: ROOM }))
  useSession.setState({ jid: `${ACCOUNT}/pc`, conn: 'online' })
  publishCabinScreenState({ room: ROOM, watchingNick: null, connectingNick: null, stream: null })
})

function screens() {
  // Without the start, the watch would turn every request down.
  const watch = new ScreenWatch(ACCOUNT, ROOM, () => Promise.resolve(manager))
  return { watch, end: watch.start() }
}

/** The page is hidden or seen again, while the same people show. */
async function look(watch: ScreenWatch, seen: boolean, sharers = ['boris', 'vera']) {
  // Has to change first, as the watch reads it while following.
  visibility = seen ? 'visible' : 'hidden'
  watch.follow(sharers, false)
  await settle()
}

test('the first screen plays by itself while the page is looked at', async () => {
  const { watch } = screens()
  await look(watch, true)
  expect(watch.view()).toEqual({ expanded: false, silent: true, failed: null })
  // Boris is watched already, so this look asks for nothing. Hiding the page then stops him and
  // forgets the try, which is why he is asked for again.
  await look(watch, true)
  await look(watch, false)
  await look(watch, true)
  expect(asked).toEqual(['boris', 'stop', 'boris'])
})

test.each(['sound', 'size', 'a window of its own'])(
  'whoever chose its %s keeps it while the page is hidden',
  async (what) => {
    const { watch } = screens()
    await look(watch, true)
    // Each of the three makes the automatic choice the user's own, so hiding the page no longer
    // ends it.
    if (what === 'sound') watch.setSilent(false)
    else if (what === 'size') watch.expand()
    else watch.retain()
    await look(watch, false)
    expect(asked).toEqual(['boris'])
  },
)

test('who closed it is shown nobody until somebody begins anew', async () => {
  const { watch } = screens()
  await look(watch, true)
  await watch.close()
  await look(watch, true)
  expect(asked).toEqual(['boris', 'stop'])
  // Closing marked both as tried. Vera is missing from this list and loses her mark, so the next
  // look picks her while boris is still passed over.
  await look(watch, true, ['boris'])
  await look(watch, true)
  expect(asked).toEqual(['boris', 'stop', 'vera'])
})

test('one that does not come says so, and is tried again only by hand', async () => {
  refuses = 'boris'
  const { watch } = screens()
  await look(watch, true, ['boris'])
  expect(watch.view().failed).toBe('boris')
  // The failed try stays marked while the connection holds.
  await look(watch, true, ['boris'])
  expect(asked).toEqual(['boris'])
  refuses = undefined
  await watch.request('boris', true)
  expect(watch.view()).toEqual({ expanded: true, silent: false, failed: null })
})

test('one that was asked for while the line broke is tried again with the next one', async () => {
  refuses = 'boris'
  const { watch } = screens()
  watch.follow(['boris'], false)
  // Changes while the request still waits for its parts, so the refusal arrives offline and is not
  // held against boris.
  useSession.setState({ conn: 'reconnecting' })
  await settle()
  expect(watch.view().failed).toBeNull()
  refuses = undefined
  useSession.setState({ conn: 'online' })
  await look(watch, true, ['boris'])
  expect(asked).toEqual(['boris', 'boris'])
})

test.each([
  ['ended while the line was broken comes back with the next one', false, ['boris', 'boris']],
  ['was closed then stays closed', true, ['boris', 'stop']],
])('a screen that %s', async (_what, isClosed, all) => {
  const { watch } = screens()
  await look(watch, true, ['boris'])
  // The second look matters: only here does the watch note that boris is on screen. Without that
  // it couldn't tell later that he was lost.
  await look(watch, true, ['boris'])
  useSession.setState({ conn: 'reconnecting' })
  if (isClosed) await watch.close()
  else publishCabinScreenState({ watchingNick: null })
  await look(watch, true, ['boris'])
  useSession.setState({ conn: 'online' })
  await look(watch, true, ['boris'])
  expect(asked).toEqual(all)
})

test('nothing is asked for a cabin that closed while the parts were loading', async () => {
  const { watch, end } = screens()
  watch.follow(['boris'], false)
  // The end outdates the request that is still loading, so it never reaches the manager.
  end()
  await settle()
  expect(asked).toEqual([])
})

test('whoever leaves the screen stops what he never chose', async () => {
  const { watch, end } = screens()
  await look(watch, true)
  end()
  // No settling is needed: the manager is at hand already and is stopped within the call.
  expect(asked).toEqual(['boris', 'stop'])
})

test('without video nobody is watched by himself, but a press still shows him', async () => {
  const { watch } = screens()
  // Following still records the sharers, and a press is answered only for somebody among them.
  watch.follow(['boris'], true)
  await settle()
  expect(asked).toEqual([])
  await watch.request('boris')
  expect(asked).toEqual(['boris'])
})
