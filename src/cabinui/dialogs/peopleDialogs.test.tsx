import { act } from 'react'
import { afterEach, expect, test } from 'vitest'
import { CabinContactCheckRow } from '@/cabinui/dialogs/CabinContactLabel'
import { CabinContactsDialog } from '@/cabinui/dialogs/CabinContactsDialog'
import { listKeyTarget } from '@/cabinui/dialogs/listKeys'
import { cabinVisibilitySummary } from '@/cabinui/dialogs/visibilityText'
import { button, mount, press } from '@/look/testing/mount'

let unmount = () => {}
afterEach(() => unmount())

const people = ['Ёлка Петрова', 'Анна', 'Борис 10', 'Борис 9'].map((name, at) => ({ jid: `p${at}@kavinta.test`, name }))
const shown = () => [...document.querySelectorAll('[type="checkbox"]')].map((box) => box.getAttribute('aria-label'))

function show(checked: ReadonlySet<string>): void {
  unmount = mount(
    <CabinContactsDialog
      title="Кто видит каюту"
      listLabel="Кто видит каюту"
      people={people}
      checked={checked}
      row={(person) => <CabinContactCheckRow person={person} checked={checked.has(person.jid)} onToggle={() => {}} />}
      onClose={() => {}}
    />,
  )
}

function search(text: string): void {
  const field = document.querySelector<HTMLInputElement>('[type="search"]')!
  act(() => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
}

test('people are found by every word of their name and address, and walked through by keys', () => {
  show(new Set())
  expect(shown()).toEqual(['Анна', 'Борис 9', 'Борис 10', 'Ёлка Петрова'])
  search('ЕЛКА p0')
  expect(shown()).toEqual(['Ёлка Петрова'])
  search('елка p1')
  expect(document.querySelector('[role="group"]')!.textContent).toBe('Контакты не найдены')
  search('борис')
  document.querySelector<HTMLInputElement>('[type="search"]')!.focus()
  press('ArrowDown')
  press('End')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Борис 10')
  search('')
  act(() => button('Выбранные · 0')!.click())
  expect(document.querySelector('[role="group"]')!.textContent).toBe('Контакты ещё не выбраны')
})

test.each([
  ['PageDown', 200, 0, 3],
  ['PageDown', 60, 0, 1],
  ['PageDown', 200, 8, 9],
  ['ArrowUp', 200, 0, 0],
  ['a', 200, 0, undefined],
])('%s in a list %i px high leads from %i to %s', (key, height, from, to) => {
  expect(listKeyTarget(key, from, 10, height)).toBe(to)
})

test.each([
  [[], 'Видят каюту: только вы'],
  [['Анна', ' ', 'Вера'], 'Видят каюту: вы, Анна, Вера'],
  [['1', '2', '3', '4'], 'Видят каюту: вы и ещё 4'],
])('%j: who sees the cabin', (names, text) => {
  expect(cabinVisibilitySummary(names)).toBe(text)
})
