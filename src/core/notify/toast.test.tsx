import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { clearToasts, installAlertToast, showToast, toastRoot } from '@/core/notify/toast'

const texts = () => [...toastRoot().querySelectorAll('.toast-text')].map((node) => node.textContent)
const button = (className: string) => toastRoot().querySelector<HTMLButtonElement>(`.${className}`)!

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  toastRoot().remove()
})

test('the newest four stay, for eight seconds each unless sticky', () => {
  for (const text of ['1', '2', '3', '4']) showToast(text)
  showToast('5', { sticky: true })
  expect(texts()).toEqual(['2', '3', '4', '5'])
  vi.advanceTimersByTime(8000)
  expect(toastRoot().querySelectorAll('.toast.out')).toHaveLength(3)
  vi.advanceTimersByTime(220)
  expect(texts()).toEqual(['5'])
  button('toast-close').click()
  vi.advanceTimersByTime(220)
  expect(texts()).toEqual([])
})

test('the eight seconds count while the page can be seen', () => {
  const hide = vi.spyOn(document, 'hidden', 'get')
  const turn = (hidden: boolean) => {
    hide.mockReturnValue(hidden)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  showToast('Чат не удалён. Проверьте связь')
  vi.advanceTimersByTime(1000)
  turn(true)
  vi.advanceTimersByTime(3_600_000)
  turn(false)
  vi.advanceTimersByTime(7999)
  expect(toastRoot().querySelectorAll('.toast.out')).toHaveLength(0)
  vi.advanceTimersByTime(1)
  expect(toastRoot().querySelectorAll('.toast.out')).toHaveLength(1)
  hide.mockRestore()
})

test('what is told until it is true no longer stays as long, and every end of it is told', () => {
  const told: string[] = []
  let end = () => {}
  const until = (name: string) => (leave: () => void) => {
    end = leave
    return () => void told.push(name)
  }
  showToast('Вы вышли из каюты', { until: until('not true') })
  vi.advanceTimersByTime(3_600_000)
  expect(texts()).toEqual(['Вы вышли из каюты'])
  end()
  vi.advanceTimersByTime(220)
  expect(texts()).toEqual([])
  showToast('Вы вышли из каюты', { until: until('signed out') })
  clearToasts()
  end()
  expect(told).toEqual(['not true', 'signed out'])
})

test('the same words again take the place of the earlier ones, unless their buttons do different things', () => {
  for (const text of ['Нет связи', 'Сохранено', 'Нет связи']) showToast(text)
  expect(texts()).toEqual(['Сохранено', 'Нет связи'])
  const [one, another] = [vi.fn(), vi.fn()]
  for (const onClick of [one, another, one]) showToast('Удалено', { action: { label: 'Вернуть', onClick } })
  expect(texts()).toEqual(['Сохранено', 'Нет связи', 'Удалено', 'Удалено'])
})

test('an alert is a toast that takes its text literally', () => {
  installAlertToast()
  window.alert('<b>x</b>')
  window.alert()
  expect(texts()).toEqual(['<b>x</b>', 'Ошибка'])
})

test('an action runs once and closes its toast, even when it fails', () => {
  const onClick = vi.fn(() => {
    throw new Error('failed')
  })
  showToast('Удалено', { action: { label: 'Вернуть', onClick } })
  const action = button('toast-action')
  action.click()
  action.click()
  expect(onClick).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(220)
  action.click()
  expect(onClick).toHaveBeenCalledOnce()
  expect(texts()).toEqual([])
})
