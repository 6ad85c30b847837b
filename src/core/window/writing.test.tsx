import { expect, test } from 'vitest'
import { holdLetters } from '@/core/window/writing'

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
