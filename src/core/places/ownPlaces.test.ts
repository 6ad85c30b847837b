import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { noteOpening, placeAtEnd } from '@/core/places/messagePlaces'
import { dateByLeaving, placeByConfirmation } from '@/core/places/ownPlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const own = (id: string, ts: number, receipt: ChatMessage['receipt']): ChatMessage => ({
  id,
  from: anna,
  to: boris,
  body: id,
  ts,
  mine: true,
  receipt,
})

afterEach(() => useSession.getState().reset())

test('texts that had to wait stand after one that the archive knows by a later time than theirs', () => {
  const { setOnline, addMessage } = useSession.getState()
  const now = Date.now()
  setOnline(`${anna}/1`)
  addMessage(own('second', now - 8000, 'sending'))
  addMessage(own('third', now - 7000, 'sending'))
  dateByLeaving('second', boris)
  addMessage({ ...own('first', now - 5000, 'delivered'), fromArchive: true }) // by its time, as before places
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['first', 'second', 'third'])
})

test('so they do on a slow clock', () => {
  const { setOnline, addMessage } = useSession.getState()
  setOnline(`${anna}/1`)
  addMessage(own('second', Date.now(), 'sending'))
  addMessage(own('first', Date.now() + 60_000, 'delivered'))
  dateByLeaving('second', boris)
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['first', 'second'])
})

describe('when the server has a text', () => {
  const from = (id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    id,
    from: boris,
    to: anna,
    body: id,
    ts: Date.now(),
    mine: false,
    ...more,
  })
  const order = () => messagesWith(boris).map(({ id }) => id)
  const { setOnline, addMessage } = useSession.getState()
  beforeEach(() => {
    setOnline(`${anna}/1`)
    addMessage(own('text', Date.now(), 'sending'))
  })

  test('it stands below what got there first, and so do those that wait behind it', () => {
    addMessage(own('waiting', Date.now(), 'sending'))
    addMessage(from('question'))
    placeByConfirmation('text', boris)
    expect(order()).toEqual(['question', 'text', 'waiting'])
  })

  test('a recording stands below what was written and sent while it was uploaded', () => {
    addMessage(own('later', Date.now(), 'sent'))
    placeByConfirmation('text', boris)
    expect(order()).toEqual(['later', 'text'])
  })

  test('it stands below what got there first and is still being opened', () => {
    const place = placeAtEnd(boris, messagesWith(boris))
    const opened = noteOpening(boris, place)
    placeByConfirmation('text', boris)
    opened()
    addMessage(from('question', { place }))
    expect(order()).toEqual(['question', 'text'])
  })

  test.each<[string, () => void]>([
    ['nobody else wrote', () => addMessage(own('waiting', Date.now(), 'sending'))],
    ['somebody has answered it', () => addMessage(from('answer', { replyToId: 'text' }))],
    ['the archive has told of it', () => useSession.getState().patchOwnMessage('text', { receipt: 'sent' })],
    ['somebody’s text was opened before', () => noteOpening(boris, placeAtEnd(boris, messagesWith(boris)))()],
  ])('it stays where it is when %s', (_name, happens) => {
    happens()
    const before = messagesWith(boris)
    placeByConfirmation('text', boris)
    expect(messagesWith(boris)).toBe(before)
  })
})
