import { expect, test, vi } from 'vitest'
import { holdLetters, writeElsewhere } from '@/core/window/writing'

test('a letter that is typed at a message goes to the field of the same chat, a shortcut nowhere', () => {
  const chat = (name: string) =>
    `<section><div role="log"><p id="at-${name}" tabindex="-1"></p></div><textarea id="${name}"></textarea></section>`
  document.body.innerHTML = chat('friend') + chat('cabin')
  const element = (id: string) => document.querySelector<HTMLElement>(`#${id}`)!
  const leave = ['friend', 'cabin'].map((name) => holdLetters(element(name)))
  const typed = (at: HTMLElement | null, init: KeyboardEventInit) => {
    ;(document.activeElement as HTMLElement).blur()
    at?.focus()
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, ...init }))
    return document.activeElement
  }
  expect(typed(element('at-friend'), { key: 'c', ctrlKey: true })).toBe(element('at-friend'))
  expect(typed(element('at-friend'), { key: 'П' })).toBe(element('friend'))
  expect(typed(element('at-cabin'), { key: 'м', code: 'KeyV', ctrlKey: true })).toBe(element('cabin'))
  expect(typed(null, { key: 'П' })).toBe(document.body) // whose would it be?
  leave[1]!()
  expect(typed(null, { key: 'П' })).toBe(element('friend'))
})

test('a password that is typed at another computer as the session ends goes to no chat, until he pauses or presses', () => {
  document.body.innerHTML = '<textarea></textarea><button></button>'
  const [field, button] = [document.querySelector('textarea')!, document.querySelector('button')!]
  const now = vi.spyOn(performance, 'now')
  const goesIn = (at: number, key: string, target: Element = field) => {
    now.mockReturnValue(at)
    return target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  }
  const sessionEnds = writeElsewhere(document)
  expect(goesIn(10_000, 'п')).toBe(true)
  sessionEnds()
  expect([goesIn(11_000, 'а'), goesIn(12_000, 'Enter'), goesIn(14_000, 'Д')]).toEqual([false, false, true])
  const endsAgain = writeElsewhere(document)
  goesIn(15_000, 'п')
  endsAgain()
  field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  expect(goesIn(15_100, 'Д')).toBe(true)
  const isEnded = writeElsewhere(document)
  goesIn(16_000, 'Enter', button)
  isEnded()
  expect(goesIn(16_100, 'Д')).toBe(true)
  now.mockRestore()
})
