import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { callPerson, loadCallEngine, noteCallsWhileAway } from '@/calls/engineDoor'
import { besideCallEngine } from '@/calls/ports'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { noteRosterLoaded } from '@/xmpp/roster/knownPeople'

const startOutgoing = vi.hoisted(() => vi.fn(() => Promise.resolve()))
const noteInEngine = vi.hoisted(() => vi.fn())
vi.mock('@/calls/engine', () => ({
  engine: { callController: { startOutgoing }, noteCallsWhileAway: noteInEngine },
}))

/** The window's file: whether the server connection lets it through. */
let passes: boolean
const loadWindow = vi.fn(() => (passes ? Promise.resolve() : Promise.reject(new Error('Failed to fetch'))))
let leave: () => void

beforeEach(() => {
  passes = false
  loadWindow.mockClear()
  startOutgoing.mockClear()
  leave = besideCallEngine.join(() => loadWindow())
})
afterEach(() => {
  leave()
  clearToasts()
  useSession.getState().reset()
})

test('no call begins without a window to end it, and the user learns how to get one', async () => {
  for (let press = 0; press < 2; press++) await callPerson('boris@kavinta.test')
  expect(startOutgoing).not.toHaveBeenCalled()
  const texts = [...toastRoot().querySelectorAll('.toast-text')].map(({ textContent }) => textContent)
  expect(texts).toEqual(['Звонки не загрузились. Проверьте связь и перезапустите программу.'])
  passes = true
  await callPerson('boris@kavinta.test')
  expect(startOutgoing).toHaveBeenCalledOnce()
})

test('a window that didn’t come is fetched again when the line is back, and then no more', async () => {
  useSession.getState().setOnline('anna@kavinta.test/a')
  await loadCallEngine()
  await vi.waitFor(() => expect(loadWindow).toHaveBeenCalledOnce())
  passes = true
  useSession.getState().setConnecting()
  useSession.getState().setOnline('anna@kavinta.test/a')
  await vi.waitFor(() => expect(loadWindow).toHaveBeenCalledTimes(2))
  await callPerson('boris@kavinta.test')
  expect(loadWindow).toHaveBeenCalledTimes(2)
  expect(toastRoot().textContent).toBe('')
})

test('calls from the time away wait for the contacts, who alone may call', async () => {
  const calls = [{ from: 'boris@kavinta.test/a', id: 'call-1', ts: 1 }]
  noteCallsWhileAway(calls)
  await loadCallEngine()
  await Promise.resolve()
  expect(noteInEngine).not.toHaveBeenCalled()
  noteRosterLoaded()
  await vi.waitFor(() => expect(noteInEngine).toHaveBeenCalledWith(calls, undefined))
})
