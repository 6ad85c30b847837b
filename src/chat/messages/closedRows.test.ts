import { expect, test } from 'vitest'
import { closedWords } from '@/chat/messages/closedRows'
import { CLOSED_HINTS, OMEMO_UI_HINT } from '@/core/protocol/omemoElements'
import type { ChatMessage } from '@/core/session/chatMessage'

test('of many messages that a new device can’t open, only the last ones say why and what can be done', () => {
  const message = (id: string, mine: boolean, body?: string): ChatMessage => ({
    id,
    from: mine ? 'anna@kavinta.test' : 'boris@kavinta.test',
    to: mine ? 'boris@kavinta.test' : 'anna@kavinta.test',
    body: body ?? 'Привет',
    ts: 0,
    mine,
    omemoError: body !== undefined,
  })
  const talk = [
    message('1', false, OMEMO_UI_HINT),
    message('2', false),
    message('3', false, OMEMO_UI_HINT),
    message('4', true, CLOSED_HINTS.lost),
    message('5', false, OMEMO_UI_HINT),
    message('6', true, CLOSED_HINTS.lost),
    message('7', true, CLOSED_HINTS.lost),
    message('8', false, CLOSED_HINTS.lost),
  ]
  const said = Object.entries(closedWords(talk)).map(([key, words]) => `${key.split(' ')[1]} ${words}`.trim())
  expect(said.toSorted()).toEqual([
    '1 reason history repair',
    '3',
    '4',
    '5 reason repair',
    '6',
    '7',
    '8 reason history',
  ])
})
