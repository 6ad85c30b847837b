import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Late } from '@/look/controls/Late'
import { button, mount } from '@/look/testing/mount'

test('a part that did not come can be asked for again', async () => {
  const answers = [Promise.reject(new Error('offline')), Promise.resolve(() => <p>Заметки</p>)]
  const failures: unknown[] = []
  onTestFinished(mount(<Late load={() => answers.shift()!} onFailure={(error) => failures.push(error)} />))
  expect(document.body.textContent).toContain('Открываем…')
  await act(async () => {})
  expect(document.body.textContent).toContain('Раздел не открылся')
  await act(async () => button('Попробовать снова')!.click())
  expect(document.body.textContent).toBe('Заметки')
  expect(failures).toHaveLength(1)
})

test('a part that hangs leaves a way on, and still opens when it comes', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let arrive = (_part: () => React.ReactNode) => {}
  const load = () => new Promise<() => React.ReactNode>((resolve) => (arrive = resolve))
  onTestFinished(mount(<Late load={load} onFailure={() => {}} />))
  act(() => void vi.advanceTimersByTime(20_000))
  expect(button('Перезапустить')).toBeDefined()
  await act(async () => arrive(() => <p>Заметки</p>))
  expect(document.body.textContent).toBe('Заметки')
})
