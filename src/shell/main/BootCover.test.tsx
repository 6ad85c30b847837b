import { act } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { mount } from '@/look/testing/mount'
import { BootCover } from '@/shell/main/BootCover'

afterEach(() => vi.useRealTimers())

it('whoever waits for a file that hangs gets a restart, and the window if it still comes', async () => {
  vi.useFakeTimers()
  let arrive = () => {}
  const file = new Promise<void>((resolve) => (arrive = resolve))
  const until = () => file
  const unmount = mount(
    <BootCover until={until} hidden={false}>
      Окно
    </BootCover>,
  )
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  await pass(15_000)
  expect(document.querySelector('button')).toBeNull()
  await pass(10_000)
  expect(document.querySelector('[role=status]')!.textContent).toContain('Программа загрузилась не вся')
  expect(document.querySelector('button')!.closest('[aria-hidden=true]')).toBeNull()
  arrive()
  await pass(0)
  expect(document.querySelector('.boot-cover.leaving')).not.toBeNull()
  unmount()
})
