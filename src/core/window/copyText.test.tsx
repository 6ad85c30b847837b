/*
 * Runs copyText through its three outcomes, with both ways to copy replaced by ones that succeed
 * or fail on demand, and checks the result, the toast and what is left in the page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toastRoot } from '@/core/notify/toast'
import { copyText } from '@/core/window/copyText'

beforeEach(() => toastRoot().remove())
afterEach(() => void vi.restoreAllMocks())

test.each([
  ['the clipboard takes it', true, false, 'Готово'],
  ['only the copy command works', false, true, 'Готово'],
  ['nothing works', false, false, 'Не вышло скопировать – выделите текст вручную'],
])('when %s', async (_case, clipboard, command, toast) => {
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(() =>
    clipboard ? Promise.resolve() : Promise.reject(new Error('refused')),
  )
  // Stays empty when the clipboard takes the text, because then no field is made.
  let selected = ''
  document.execCommand = () => {
    selected = document.querySelector('textarea')!.value
    return command
  }
  expect(await copyText('текст', 'Готово')).toBe(clipboard || command)
  expect(toastRoot().querySelector('.toast-text')?.textContent).toBe(toast)
  expect(selected).toBe(clipboard ? '' : 'текст')
  expect(document.querySelector('textarea')).toBeNull()
})
