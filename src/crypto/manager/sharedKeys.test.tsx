import { beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useSession } from '@/core/session/sessionStore'
import { omemo } from '@/crypto/manager/managerState'
import { noteSentElsewhere, noteSentHere } from '@/crypto/manager/sharedKeys'
import { xml } from '@/xmpp/client/createXmppClient'

const HOUR = 3_600_000
const [anna, boris] = ['anna@kavinta.test', 'boris@kavinta.test'] as const
/** The keys came here two hours ago. */
vi.mock('@/crypto/keys/accountKeys', () => ({
  areKeysFromFile: () => true,
  ownTextsKnownSince: () => Date.now() - 2 * HOUR,
}))

const isTold = () => document.body.textContent.includes('Ключ этого устройства есть ещё у одного')
const text = (id = 'text') => xml('message', { from: anna, to: boris, id })

beforeEach(() => {
  vi.useFakeTimers()
  document.querySelector('#toast-root')?.replaceChildren()
  localStorage.clear()
  forgetAccountValues()
  omemo.account = anna
  useSession.setState({ jid: anna, messages: {} })
})

test.each<[string, number | undefined, () => void, boolean]>([
  ['that another computer sends now', undefined, () => {}, true],
  ['of this page, which its last connection wrote', undefined, writtenHere, false],
  ['from the archive', HOUR, () => {}, true],
  ['of the lost keys, from before the restore', 3 * HOUR, () => {}, false],
  ['that went out again after a crash', HOUR, () => noteSentHere(text()), false],
])('a text %s tells of a second device with the same keys, or not', (_which, age, meanwhile, told) => {
  if (age === undefined) meanwhile()
  noteSentElsewhere(text(), age && Date.now() - age)
  meanwhile()
  vi.advanceTimersByTime(31_000)
  expect(isTold()).toBe(told)
})

test('once the user knows, the same texts don’t tell him again', () => {
  for (const told of [true, false]) {
    noteSentElsewhere(text(), Date.now() - HOUR)
    vi.advanceTimersByTime(31_000)
    expect(isTold()).toBe(told)
    document.querySelector('#toast-root')?.replaceChildren()
    forgetAccountValues() // the page loads anew
  }
})

function writtenHere() {
  const message = { id: 'text', from: anna, to: boris, body: 'Привет', ts: 1, mine: true }
  useSession.setState({ messages: { [`${anna}|${boris}`]: [message] } })
}
