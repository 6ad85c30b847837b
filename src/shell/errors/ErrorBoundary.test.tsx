import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hideLocalErrors } from '@/core/log/errorJournal'
import { lastCrashText } from '@/core/log/lastCrash'
import { button, mount } from '@/look/testing/mount'
import { ErrorBoundary } from '@/shell/errors/ErrorBoundary'
import { LocalErrorsDialogHost } from '@/shell/errors/LocalErrorsDialog'

function Broken(): never {
  throw new Error('нет такой планеты')
}

let unmount = () => {}
beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  act(hideLocalErrors)
  unmount()
  vi.restoreAllMocks()
})

test('a screen that fails leaves a restart, a record, and the journal within reach', () => {
  expect(lastCrashText()).toBe('')
  unmount = mount(
    <>
      <ErrorBoundary>
        <Broken />
      </ErrorBoundary>
      <LocalErrorsDialogHost />
    </>,
  )
  expect(button('Перезапустить')).toBeDefined()
  expect(lastCrashText()).toMatch(/^\d.*\nнет такой планеты\nError/)

  act(() => button('Журнал ошибок')?.click())
  const journal = document.querySelector('[role="dialog"]')
  expect(journal?.querySelector('li')?.textContent).toMatch(/Приложение.*Произошла ошибка приложения\./)
  act(() => document.querySelector<HTMLElement>('[aria-label="Закрыть журнал"]')?.click())
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})
