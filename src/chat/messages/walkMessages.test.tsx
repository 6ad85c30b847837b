import { expect, test, vi } from 'vitest'
import { leaveRows } from '@/chat/messages/walkMessages'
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
