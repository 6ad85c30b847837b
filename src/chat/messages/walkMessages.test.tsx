import { expect, test, vi } from 'vitest'
import { leaveRows, walkMessages } from '@/chat/messages/walkMessages'
import { currentFocus, returnFocus } from '@/look/overlay/focusOrigin'

test('after messages are deleted by keyboard the nearest one that is left has the focus', async () => {
  const row = (key: string) => `<p data-msg-key="${key}" tabindex="-1"></p>`
  document.body.innerHTML = `<div role="log"><div>${row('a')}${row('b')}</div><div>${row('c')}</div></div>`
  const find = (key: string) => document.querySelector<HTMLElement>(`[data-msg-key="${key}"]`)
  find('b')!.focus()
  const origin = currentFocus() // as the question keeps it, which has the focus meanwhile
  for (const key of ['b', 'c']) {
    leaveRows(new Set([key]))
    find(key)!.remove()
  }
  returnFocus(origin)
  await vi.waitFor(() => expect(document.activeElement).toBe(find('a')))
})

test('a letter that is typed at a message goes to the field of the same chat, a shortcut nowhere', () => {
  const chat = (name: string) =>
    `<section><div><div role="log"><p data-msg-key="${name}" tabindex="-1"></p></div></div><form class="composer"><textarea id="${name}"></textarea></form></section>`
  document.body.innerHTML = chat('cabin') + chat('friend')
  const area = document.querySelectorAll<HTMLElement>('[role="log"]')[1]!
  const row = area.querySelector<HTMLElement>('p')!
  area.addEventListener('keydown', (event) => walkMessages(event as never))
  const press = (init: KeyboardEventInit) => {
    row.focus()
    row.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, ...init }))
    return document.activeElement
  }
  expect(press({ key: 'c', ctrlKey: true })).toBe(row)
  expect(press({ key: 'П' })).toBe(document.querySelector('#friend'))
})
