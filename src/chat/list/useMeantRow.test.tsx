import { act, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { useMeantRow } from '@/chat/list/useMeantRow'
import { mount } from '@/look/testing/mount'

afterEach(() => vi.restoreAllMocks())

it('means the chat that stood there when another one has just moved up', () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  let meant: (pressed: string) => string
  let show: (chats: string[]) => void
  function List() {
    const [chats, setChats] = useState(['a', 'b', 'c'])
    show = setChats
    meant = useMeantRow(chats.map((jid) => ({ jid })))
    return null
  }
  const unmount = mount(<List />)
  const pressAfter = (ms: number, chats: string[], pressed: string, lastsMs = 50) => {
    now += 1000
    act(() => show(chats))
    now += ms
    const press = new PointerEvent('pointerdown')
    Object.defineProperty(press, 'timeStamp', { value: now })
    window.dispatchEvent(press)
    now += lastsMs
    return meant(pressed)
  }
  expect(pressAfter(100, ['c', 'a', 'b'], 'a')).toBe('b')
  expect(pressAfter(600, ['b', 'c', 'a'], 'a')).toBe('a')
  expect(pressAfter(100, ['a', 'b', 'c'], 'a', 400)).toBe('b') // a slow finger
  expect(pressAfter(100, ['a', 'c'], 'c')).toBe('c') // found by a search
  unmount()
})
