import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { ScreenPicker } from '@/callui/pickers/ScreenPicker'
import type { ScreenShareChoice } from '@/callui/pickers/screenChoice'
import { mount, send } from '@/look/testing/mount'

vi.mock('@/core/platform/detect', async (original) => ({
  ...(await original<object>()),
  detectPlatform: () => 'web',
}))

const press = (text: string) => {
  const buttons = [...document.querySelectorAll('button')]
  send(
    buttons.find(({ textContent }) => textContent.trim() === text)!,
    new MouseEvent('click', { bubbles: true }),
  )
}

test('where the browser lets the user choose, a window goes out without the sound that it can’t have', async () => {
  const started: ScreenShareChoice[] = []
  const unmount = mount(
    <ScreenPicker
      sound
      loadSources={() => Promise.resolve(null)}
      onStart={(choice) => started.push(choice)}
      onClose={() => {}}
    />,
  )
  await act(() => Promise.resolve())
  for (const kind of ['Приложения', 'Весь экран']) {
    press(kind)
    press('Начать трансляцию')
  }
  expect(started.map(({ surface, audio }) => [surface, audio])).toEqual([
    ['window', false],
    ['monitor', true],
  ])
  unmount()
})
