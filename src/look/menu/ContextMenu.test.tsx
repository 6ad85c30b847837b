import { act } from 'react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { button, mount, press, send } from '@/look/testing/mount'
import { ContextMenu, type ContextMenuItem } from './ContextMenu'
import { keepInWindow, menuHeight } from './placement'

const chosen = vi.fn<(id: string) => void>()
const onClose = vi.fn<() => void>()
let unmount = () => {}

const item = (id: string, rest: Partial<ContextMenuItem> = {}): ContextMenuItem => ({
  id,
  label: id,
  onClick: () => chosen(id),
  ...rest,
})

function open(items: ContextMenuItem[], header?: React.ReactNode) {
  unmount = mount(<ContextMenu x={10} y={10} items={items} header={header} onClose={onClose} />)
}

const focused = () => document.activeElement?.textContent
const shown = () => [...document.querySelectorAll('[role="menuitem"], hr')].map((element) => element.textContent || '-')

beforeEach(() => {
  chosen.mockClear()
  onClose.mockClear()
})
afterEach(() => {
  unmount()
  delete document.documentElement.dataset.mobile
  vi.restoreAllMocks()
})

describe('ContextMenu', () => {
  it('puts what destroys last and apart, for the keyboard too', () => {
    open([item('delete', { danger: true }), item('copy'), item('pin')])
    expect(shown()).toEqual(['copy', 'pin', '-', 'delete'])
    press('End')
    press('Enter')
    expect(chosen.mock.calls).toEqual([['delete']])
    expect(onClose).toHaveBeenCalledOnce()
  })

  it('needs no line in a menu of one kind', () => {
    open([item('delete', { danger: true }), item('clear', { danger: true })])
    expect(shown()).toEqual(['delete', 'clear'])
  })

  it('moves over disabled items and around the ends', () => {
    open([item('a', { disabled: true }), item('b'), item('c', { disabled: true }), item('d')])
    expect(focused()).toBe('b')
    press('ArrowDown')
    expect(focused()).toBe('d')
    press('ArrowDown')
    expect(focused()).toBe('b')
    press('ArrowUp')
    expect(focused()).toBe('d')
    press('Home')
    expect(focused()).toBe('b')
    press('Tab')
    expect(onClose).toHaveBeenCalledOnce()
  })

  it('keeps the focus away from a menu that offers nothing', () => {
    open([item('a', { disabled: true })])
    press('ArrowDown')
    expect(document.activeElement).toBe(document.body)
    act(() => button('a')?.click())
    expect(onClose).not.toHaveBeenCalled()
  })

  it.each([
    ['clara', 'Clara Petrova'],
    ['клар', 'Clara Petrova'],
    ['petr', 'Clara Petrova'],
    ['boris i', 'boris ivanov'],
    ['olga', undefined],
  ])('typing %s and Enter chooses %s, however slowly', (letters, name) => {
    const now = vi.spyOn(performance, 'now')
    open(['Избранное', 'anna', 'boris', 'boris ivanov', 'Clara Petrova'].map((id) => item(id)))
    let at = 0
    for (const letter of letters) {
      now.mockReturnValue((at += 3000))
      press(letter)
    }
    press('Enter')
    expect(chosen.mock.calls).toEqual(name ? [[name]] : [])
  })

  it.each(['Backspace', 'Home'])('after a wrong letter, %s lets one go on', (key) => {
    open(['anna', 'boris'].map((id) => item(id)))
    for (const each of ['о', key, 'b', 'Enter']) press(each)
    expect(chosen.mock.calls).toEqual([['boris']])
  })

  it('leaves the arrows to a slider in the header', () => {
    open([item('a')], <input type="range" />)
    press('Tab', { shiftKey: true })
    expect(document.activeElement?.tagName).toBe('INPUT')
    expect(press('ArrowUp')).toBe(true)
    expect(document.activeElement?.tagName).toBe('INPUT')
    press('Tab')
    expect(focused()).toBe('a')
  })

  it('walks a row of buttons in the header sideways, too', () => {
    const row = ['❤️', '👍'].map((emoji) => <button key={emoji}>{emoji}</button>)
    open([item('a')], <div>{row}</div>)
    press('ArrowUp')
    expect(focused()).toBe('👍')
    press('ArrowLeft')
    expect(focused()).toBe('❤️')
  })

  it.each([
    ['elsewhere', 1, () => document.body],
    ['inside', 0, () => button('a')!],
  ])('closes by a press %s %i times', (_place, times, target) => {
    open([item('a')])
    send(target(), new MouseEvent('mousedown', { bubbles: true }))
    expect(onClose).toHaveBeenCalledTimes(times)
  })

  it.each([
    ['takes the focus', 'button', 'a'],
    ['leaves it to whoever types', 'textarea', 'текст'],
  ])('as a sheet, %s', (_what, tag, focus) => {
    document.documentElement.dataset.mobile = '1'
    vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
    const before = document.body.appendChild(document.createElement(tag))
    before.textContent = 'текст'
    before.focus()
    open([item('a')])
    expect(focused()).toBe(focus)
    before.remove()
  })

  it.each([
    [72, 0],
    [73, 1],
  ])('as a sheet, dragged by %i px, closes %i times', (distance, times) => {
    document.documentElement.dataset.mobile = '1'
    vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
    open([item('a')])
    const handle = document.querySelector<HTMLElement>('.ui-sheet-handle')!
    handle.setPointerCapture = () => {}
    const point = (type: string, clientY: number) => send(handle, new PointerEvent(type, { bubbles: true, clientY }))
    point('pointerdown', 100)
    point('pointermove', 100 + distance)
    point('pointerup', 100 + distance)
    expect(onClose).toHaveBeenCalledTimes(times)
    expect(document.querySelector<HTMLElement>('.ui-sheet')?.style.translate).toBe(times ? `0 ${distance}px` : '0 0px')
  })
})

it('keeps the menu 8 px inside the window', () => {
  const window = { width: 400, height: 300 }
  const height = menuHeight({ items: 3, header: true, separator: true }, window)
  expect(height).toBe(185) // 3 · 36 + 16 + 52 + 9
  expect(keepInWindow(399, 299, { width: 260, height }, window)).toEqual({ left: 132, top: 107 })
  expect(keepInWindow(0, 0, { width: 260, height }, { width: 200, height: 100 })).toEqual({ left: 8, top: 8 })
  expect(menuHeight({ items: 30, header: false, separator: false }, window)).toBe(186) // 62 %
})
