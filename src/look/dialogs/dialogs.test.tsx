import { act, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { cancelConfirm, confirmAction } from '@/core/ask/confirm'
import { openPromptDialog } from '@/core/ask/prompt'
import { handleBackNavigation } from '@/core/window/backNavigation'
import { takeDoublePressesAsOne } from '@/core/window/meantPresses'
import { ContextMenu } from '../menu/ContextMenu'
import { Overlay } from '../overlay/Overlay'
import { STAYS_USABLE } from '../overlay/overlayStack'
import { button, mount, press } from '@/look/testing/mount'
import { ConfirmationDialog } from './ConfirmationDialog'
import { Dialog } from './Dialog'
import { OpenPromptDialog, PromptDialog } from './PromptDialog'

let unmount = () => {}
afterEach(() => {
  act(cancelConfirm)
  unmount()
})

const ask = () => act(() => Promise.resolve({ answer: confirmAction('Выйти?', 'Выйти') }))

it('answers a question by button, Escape and back step', async () => {
  unmount = mount(<ConfirmationDialog />)
  let { answer } = await ask()
  expect(document.activeElement?.textContent).toBe('Отмена')
  act(() => button('Выйти')?.click())
  await expect(answer).resolves.toBe(true)
  ;({ answer } = await ask())
  press('Escape')
  await expect(answer).resolves.toBe(false)
  ;({ answer } = await ask())
  await act(handleBackNavigation)
  await expect(answer).resolves.toBe(false)
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})

it('covers the page but not the toasts', async () => {
  const toasts = document.body.appendChild(document.createElement('div'))
  toasts.id = 'toast-root'
  unmount = mount(<ConfirmationDialog />)
  const host = document.body.lastElementChild!
  await ask()
  expect(host.hasAttribute('inert')).toBe(true)
  expect(toasts.hasAttribute('inert')).toBe(false)
  press('Escape')
  expect(host.hasAttribute('inert')).toBe(false)
  toasts.remove()
})

it('leaves in reach what is marked so, but nothing that a screen puts beside it meanwhile', async () => {
  unmount = mount(
    <>
      <header>
        <b {...{ [STAYS_USABLE]: '' }} />
      </header>
      <main />
      <ConfirmationDialog />
    </>,
  )
  const host = document.body.lastElementChild!
  await ask()
  const late = host.appendChild(document.createElement('aside'))
  await vi.waitFor(() => expect(late.closest('[inert]')).toBe(late))
  expect(host.querySelector('main')!.closest('[inert]')).not.toBeNull()
  expect(host.querySelector('b')!.closest('[inert]')).toBeNull()
  press('Escape')
  expect(document.querySelector('[inert]')).toBeNull()
})

it('leaves in reach the arrow that comes beside a spared field once there is a text, and not the microphone', async () => {
  unmount = mount(
    <>
      <form>
        <textarea />
      </form>
      <Overlay modal spares='textarea, [type="submit"]' onDismiss={() => {}}>
        Звонок
      </Overlay>
    </>,
  )
  const comes = (type: 'submit' | 'button') =>
    document.querySelector('form')!.appendChild(Object.assign(document.createElement('button'), { type }))
  const [arrow, microphone] = [comes('submit'), comes('button')]
  await vi.waitFor(() => expect(microphone.closest('[inert]')).toBe(microphone))
  expect(arrow.closest('[inert]')).toBeNull()
})

it('leaves the focus to whoever writes when it comes by itself, and takes it once it is answered', () => {
  const screen = (question?: { unasked: boolean }) => (
    <>
      <textarea />
      <button>Звонок</button>
      {question && (
        <Dialog title="Звонит Борис" {...question}>
          Ответить?
        </Dialog>
      )}
    </>
  )
  let show = (_question: { unasked: boolean }) => {}
  function Screen() {
    const [question, setQuestion] = useState<{ unasked: boolean }>()
    show = (next) => act(() => setQuestion(next))
    return screen(question)
  }
  unmount = mount(<Screen />)
  const field = document.querySelector('textarea')!
  field.focus()
  show({ unasked: true })
  expect(document.activeElement).toBe(field)
  expect(document.querySelector('[role="alert"]')?.textContent).toBe('Звонит Борис')
  expect([field, button('Звонок')!].map((each) => each.closest('[inert]') !== null)).toEqual([false, true])
  show({ unasked: false })
  expect(document.activeElement?.getAttribute('role')).toBe('dialog')
  expect(field.closest('[inert]')).not.toBeNull()
})

it('gives the focus back to the row whose menu asked', async () => {
  function Row() {
    const [menu, setMenu] = useState(false)
    const items = [{ id: 'leave', label: 'Уйти', onClick: () => void confirmAction('Уйти?') }]
    return (
      <>
        <div onClick={() => setMenu(true)}>
          <button>Чат</button>
          {menu && <ContextMenu x={0} y={0} items={items} onClose={() => setMenu(false)} />}
        </div>
        <ConfirmationDialog />
      </>
    )
  }
  unmount = mount(<Row />)
  const row = button('Чат')!
  row.focus()
  act(() => row.click())
  act(() => button('Уйти')?.click()) // and not the row behind the menu, which would open it again
  expect(document.querySelector('[role="menu"]')).toBeNull()
  expect(document.activeElement?.textContent).toBe('Отмена')
  press('Escape')
  await vi.waitFor(() => expect(document.activeElement).toBe(row))
})

it.each([
  { multiline: false, keys: {}, submitted: true },
  { multiline: true, keys: {}, submitted: false },
  { multiline: true, keys: { ctrlKey: true }, submitted: true },
])('submits a trimmed text: $multiline $keys', ({ multiline, keys, submitted }) => {
  const onSubmit = vi.fn<(text: string) => void>()
  const onClose = vi.fn<() => void>()
  unmount = mount(<PromptDialog title="Имя" initial=" Аня " {...{ multiline, onSubmit, onClose }} />)
  const field = document.activeElement as HTMLInputElement
  // The next key replaces a name, but not a message that is being changed.
  expect([field.selectionStart, field.selectionEnd]).toEqual([multiline ? 5 : 0, 5])
  const untaken = press('Enter', keys)
  if (!multiline && untaken) act(() => field.form?.requestSubmit()) // as the browser does
  expect(onSubmit.mock.calls).toEqual(submitted ? [['Аня']] : [])
  expect(onClose).toHaveBeenCalledTimes(submitted ? 1 : 0)
})

it('submits no blank text', () => {
  const onSubmit = vi.fn<(text: string) => void>()
  unmount = mount(<PromptDialog title="Имя" initial="  " onSubmit={onSubmit} onClose={() => {}} />)
  expect(button('OK')?.disabled).toBe(true)
  act(() => (document.activeElement as HTMLInputElement).form?.requestSubmit())
  expect(onSubmit).not.toHaveBeenCalled()
})

it('keeps a prompt that the text before it opened', () => {
  unmount = mount(<OpenPromptDialog />)
  const next = () => openPromptDialog({ title: 'Имя', onSubmit: () => {} })
  act(() => openPromptDialog({ title: 'Код', initial: '1234', onSubmit: next }))
  act(() => button('OK')?.form?.requestSubmit())
  expect(document.querySelector('h2')?.textContent).toBe('Имя')
  expect(document.querySelector('input')?.value).toBe('')
  press('Escape')
  expect(document.querySelector('h2')).toBeNull()
})

const pressBeside = () => {
  const around = document.querySelector('[role="dialog"]')!
  act(() => {
    around.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }))
    around.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  })
}

it('closes at a press beside it', () => {
  const close = vi.fn()
  unmount = mount(
    <Dialog title="Инструкция" onClose={close}>
      {null}
    </Dialog>,
  )
  pressBeside()
  expect(close).toHaveBeenCalledOnce()
})

it('loses no changed text by a press beside it, nor by a back step', () => {
  const [close, left] = [vi.fn(), vi.fn()]
  const then = { onSubmit: () => {}, onLeft: left, onClose: close }
  unmount = mount(<PromptDialog title="Изменить" initial="Старое" multiline {...then} />)
  const field = document.activeElement as HTMLTextAreaElement
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field, 'Новое')
  act(() => void field.dispatchEvent(new Event('input', { bubbles: true })))
  pressBeside()
  expect(close).not.toHaveBeenCalled()
  act(() => void handleBackNavigation())
  expect(close).toHaveBeenCalledOnce()
  expect(left).toHaveBeenCalledWith('Новое')
  act(() => void button('Отмена')!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 })))
  expect(left).toHaveBeenCalledOnce()
  act(() => button('Отмена')!.click()) // by Enter after Tab, which was to save it
  expect(left).toHaveBeenCalledTimes(2)
})

it('is answered by no finger that was there before it came by itself', () => {
  takeDoublePressesAsOne()
  const answer = vi.fn()
  const pointer = (type: string, target: Element) =>
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, detail: 1 }))
  pointer('pointerdown', document.body)
  unmount = mount(
    <Dialog title="Звонит Борис" unasked>
      <button onClick={answer}>Ответить</button>
    </Dialog>,
  )
  pointer('click', button('Ответить')!)
  expect(answer).not.toHaveBeenCalled()
})
