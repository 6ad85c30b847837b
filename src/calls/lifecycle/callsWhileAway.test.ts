import { beforeEach, expect, test, vi } from 'vitest'
import { noteCallEvent } from '@/calls/lifecycle/callNotes'
import { noteCallsWhileAway } from '@/calls/lifecycle/callsWhileAway'
import { dealtWithElsewhere } from '@/calls/lifecycle/dealtCalls'
import { forgetAccountValues } from '@/core/account/perAccount'
import { PLACE_STEP } from '@/core/session/messageOrder'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'

const [ANNA, BORIS, CLARA] = ['anna@kavinta.test', 'boris@kavinta.test', 'clara@kavinta.test']
const MINUTE = 60_000
const NOON = Date.parse('2026-05-01T12:00:00Z')

beforeEach(() => {
  vi.useFakeTimers({ now: NOON })
  setLocalJid(`${ANNA}/here`)
  forgetAccountValues()
  useSession.getState().reset()
  useSession.getState().setOnline(`${ANNA}/here`)
  useSession.getState().setContacts([
    { jid: BORIS, name: 'Boris', subscription: 'both' },
    { jid: CLARA, name: 'Clara', subscription: 'none' },
  ])
  return () => vi.useRealTimers()
})

/** An invitation that the archive holds, some minutes before noon. */
const from = (person: string, minutes: number, id = `call${minutes}`) => ({
  from: `${person}/phone`,
  id,
  ts: NOON - minutes * MINUTE,
})
const lines = () => messagesWith(BORIS).map(({ body, ts }) => `${(NOON - ts) / MINUTE} ${body}`)
const unread = () => findContact(useSession.getState().contacts, BORIS)?.unread ?? 0

test('each call from the time away leaves a line, unread like a text, unless another device has dealt with it', () => {
  const text = { id: 'm', from: BORIS, to: ANNA, body: 'Перезвони', mine: false, ts: NOON - 10 * MINUTE }
  useSession.getState().addMessage({ ...text, place: text.ts * PLACE_STEP })
  const before = [from(BORIS, 30), from(BORIS, 29.5), from(BORIS, 20), from(CLARA, 19), from(BORIS, 5)]
  noteCallsWhileAway([...before, from(BORIS, 2)], NOON - 2 * MINUTE)
  expect(lines().length).toBe(4) // the word of another device may come with the next page
  dealtWithElsewhere('call2')
  noteCallsWhileAway([])
  expect(lines()).toEqual(['30 📞 Вам звонили', '20 📞 Вам звонили', '10 Перезвони', '5 📞 Вам звонили'])
  expect(unread()).toBe(4)

  // A decision on a device has the archive read again, when the word of the other one may be forgotten.
  for (let n = 0; n < 500; n++) dealtWithElsewhere(`later ${n}`, NOON)
  noteCallsWhileAway([from(BORIS, 2)], NOON)
  noteCallsWhileAway([])
  expect(unread()).toBe(4)
})

test('a call that rings at this moment is noted later, and once', () => {
  noteCallsWhileAway([from(BORIS, 0.2)])
  expect(lines()).toEqual([])
  vi.advanceTimersByTime(30_000)
  noteCallEvent(BORIS, 'missed')
  vi.advanceTimersByTime(2 * MINUTE)
  expect(lines()).toEqual(['-0.5 📞 Пропущенный звонок'])
})

test('an older caller names his invitation otherwise than the call: only the time tells that it was answered', () => {
  dealtWithElsewhere('call-x', NOON - 8.5 * MINUTE)
  noteCallsWhileAway([from(BORIS, 9, 'm-older'), from(BORIS, 5, 'call-another')])
  expect(lines()).toEqual(['5 📞 Вам звонили'])
})

test('who called and then sent a file directly, which this new device couldn’t take, has called all the same', () => {
  noteCallEvent(BORIS, 'offer', { body: '📎 Вам отправляли файл', ts: NOON - 19 * MINUTE })
  noteCallsWhileAway([from(BORIS, 20)])
  expect(lines().toSorted()).toEqual(['19 📎 Вам отправляли файл', '20 📞 Вам звонили'])
})
