import { act } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type DeskState, patchDeskState } from '@/link/desk/deskState'
import type { DeskLink } from '@/link/desk/deskLink'
import { handleDeskMessage } from '@/link/desk/takeDeskMessage'
import { openDesk } from '@/link/testing/openDesk'
import { LinkSessionView } from '@/link/view/SessionView'
import { mount, send } from '@/look/testing/mount'

let unmount: (() => void) | undefined

beforeEach(() => localStorage.clear())
afterEach(() => {
  unmount?.()
  unmount = undefined
})

const nameOf = (element: Element) => element.getAttribute('aria-label') ?? element.textContent
const buttons = () => [...document.querySelectorAll('button')].map(nameOf)
const press = (name: string) => {
  const found = [...document.querySelectorAll('button')].find((button) => nameOf(button) === name)
  send(found!, new MouseEvent('click', { bubbles: true }))
}
const monitors = ['1', '2'].map((name) => ({ id: `screen:${name}`, name }))

function show(full: boolean, role: 'host' | 'watch', state: Partial<DeskState>, mode?: 'view' | 'control') {
  unmount?.()
  const desk = openDesk(role, mode && { mode })
  patchDeskState({ voiceReady: !mode, monitors, sharing: true, watching: 'screen:1', ...state })
  unmount = mount(<LinkSessionView full={full} />)
  return desk
}

test('a grant shows what it allows, and nothing beside it', () => {
  const modes = ['Тачпад', 'Касание', 'Обзор']
  show(true, 'watch', {}, 'view')
  expect(buttons()).toEqual([...modes, 'Параметры управления'])
  expect(document.body.textContent).toContain('Доверенный просмотр')
  press('Параметры управления')
  expect(buttons()).not.toContain('Послать файл')
  expect(buttons()).not.toContain('2')
  show(true, 'watch', { peerArmed: true }, 'control')
  expect(buttons()).toEqual([...modes, 'ПКМ', 'Тянуть', 'Клавиши', 'Параметры управления'])
  show(false, 'host', {}, 'view')
  expect(buttons()).toEqual([])
  show(false, 'host', {}, 'control')
  expect(buttons()).toEqual(['Разрешить управление'])
  expect(document.querySelector('input')).toBe(null)
})

test('the owner chooses a monitor before anything else', () => {
  show(false, 'host', { sharing: false, monitors: [] })
  expect(document.body.textContent).toContain('Мониторы появятся, когда канал откроется.')
  act(() => patchDeskState({ monitors }))
  expect(buttons().slice(0, 2)).toEqual(['1Показать экран', '2Показать экран'])
  expect(document.querySelector('video')!.hidden).toBe(true)
})

test('lines that nobody has read are counted, however many there were', async () => {
  const { link } = show(true, 'watch', { peerArmed: true })
  const hear = (link_: DeskLink, count: number) =>
    act(async () => {
      for (let line = 0; line < count; line++) await handleDeskMessage({ t: 'chat', text: 'привет' }, link_)
    })
  const unread = () => document.querySelector('.ui-badge')?.textContent
  await hear(link, 70)
  expect(unread()).toBe('непрочитанных: 70')
  press('Чат сеанса')
  expect(unread()).toBeUndefined()
  await hear(link, 2)
  press('Закрыть чат')
  await hear(link, 1)
  expect(unread()).toBe('непрочитанных: 1')
})

test('one drawer is open at a time, and a closed keyboard holds no key', () => {
  const { channel } = show(true, 'watch', { peerArmed: true })
  press('Клавиши')
  press('Alt')
  press('Чат сеанса')
  const regions = [...document.querySelectorAll('section')].map(nameOf)
  expect(regions).toEqual(['Чат сеанса'])
  expect(channel.sent).toEqual([
    { t: 'key', code: 'AltLeft', down: true },
    { t: 'key', code: 'AltLeft', down: false },
  ])
})
