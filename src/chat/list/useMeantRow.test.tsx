import { act, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { useMeantRow } from '@/chat/list/useMeantRow'
import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { mount } from '@/look/testing/mount'

afterEach(() => vi.restoreAllMocks())

type Change = [afterMs: number, chats: string, view?: string]

type Case = [news: string, changes: Change[], aimsAfterMs: number, liftsAfterMs: number, pressed: string, meant: string]

it.each<[...Case, answered?: string]>([
  ['another one has just moved up', [[0, 'cab']], 100, 50, 'a', 'b'],
  ['that was long ago', [[0, 'cab']], 600, 50, 'a', 'a'],
  ['it was so when a slow finger came down', [[0, 'cab']], 100, 900, 'a', 'b'],
  [
    'two have moved up, one after the other',
    [
      [0, 'bac'],
      [200, 'cba'],
    ],
    100,
    50,
    'c',
    'a',
  ],
  ['somebody new has written', [[0, 'dabc']], 100, 50, 'a', 'b'],
  ['he has answered in one, and turns to the next', [[0, 'bac']], 100, 50, 'a', 'a', 'b'],
  ['he searches', [[0, 'ac', 'search']], 100, 50, 'c', 'c'],
  ['one that he deletes was there', [[0, 'bc']], 100, 50, 'b', 'b'],
])(
  'means the chat that lay there when he aimed: %s',
  (_news, changes, aimsAfterMs, liftsAfterMs, pressed, meant, answered) => {
    let now = 0
    const texts = [{ mine: true }] as ChatMessage[]
    useSession.setState({ jid: 'anna', messages: answered ? { [conversationKey('anna', answered)]: texts } : {} })
    vi.spyOn(performance, 'now').mockImplementation(() => now)
    let meantBy!: (pressed: string) => string
    let show!: (list: [chats: string, view: string]) => void
    function List() {
      const [[chats, view], setList] = useState(['abc', ''])
      show = setList
      meantBy = useMeantRow(
        chats!.split('').map((jid) => ({ jid })),
        view!,
      )
      return null
    }
    const unmount = mount(<List />)
    now = 5000
    for (const [afterMs, chats, view = ''] of changes) {
      now += afterMs
      act(() => show([chats, view]))
    }
    now += aimsAfterMs
    const press = new PointerEvent('pointerdown')
    Object.defineProperty(press, 'timeStamp', { value: now })
    window.dispatchEvent(press)
    now += liftsAfterMs
    expect(meantBy(pressed)).toBe(meant)
    unmount()
  },
)

it.each([
  ['behind the open chat', 1000, 0],
  ['just as the list came', 0, 30],
])('on a phone means what stands there, if the rows changed places %s', (_when, before, after) => {
  vi.spyOn(window, 'matchMedia').mockImplementation(
    (query) => ({ matches: !query.includes('min-width: 1024px') }) as MediaQueryList,
  )
  let now = 5000
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  useSession.setState({ activeJid: 'b' })
  let meantBy!: (pressed: string) => string
  let show!: (chats: string) => void
  function List() {
    const [chats, setChats] = useState('abc')
    show = setChats
    meantBy = useMeantRow(
      chats.split('').map((jid) => ({ jid })),
      '',
    )
    return null
  }
  const unmount = mount(<List />)
  const pass = (ms: number, then: () => void) => act(() => ((now += ms), then()))
  const moves = () => show('bac')
  const comes = () => useSession.setState({ activeJid: null })
  if (before) pass(before, moves)
  pass(100, comes)
  if (after) pass(after, moves)
  now += 300
  const press = new PointerEvent('pointerdown')
  Object.defineProperty(press, 'timeStamp', { value: now })
  window.dispatchEvent(press)
  expect(meantBy('a')).toBe('a')
  unmount()
})
