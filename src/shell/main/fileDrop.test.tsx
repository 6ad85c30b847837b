import { act } from 'react'
import { afterEach, expect, test } from 'vitest'
import { useFileDrop } from '@/chat/composer/useFileDrop'
import { clearPendingAttachments, getPendingAttachments } from '@/chat/drafts/pendingAttachments'
import { useSettings } from '@/core/settings/settingsStore'
import { button, mount, send } from '@/look/testing/mount'
import { DroppedFiles, takeDroppedFiles } from '@/shell/main/fileDrop'

const boris = 'boris@kavinta.test'

function Page() {
  const { over, handlers } = useFileDrop((files) => takeDroppedFiles(boris, files))
  return (
    <div id="zone" {...handlers}>
      {over && 'отпустите'}
      <form>
        <textarea />
      </form>
      <DroppedFiles />
    </div>
  )
}

const text = new File(['a'], 'a.txt', { type: 'text/plain' })
const picture = new File(['b'], 'b.png', { type: 'image/png' })

function drag(type: string, files: File[], types = ['Files']) {
  const event = new Event(type, { bubbles: true, cancelable: true })
  return send(document.querySelector('#zone')!, Object.assign(event, { dataTransfer: { types, files } }))
}

const nextFrame = () => act(() => new Promise<void>((done) => requestAnimationFrame(() => done())))

let unmount = () => {}
afterEach(() => {
  unmount()
  clearPendingAttachments()
})

test('dropped documents are attached at once, pictures after the choice of their size', async () => {
  unmount = mount(<Page />)
  drag('dragenter', [text])
  expect(document.body.textContent).toContain('отпустите')
  expect(drag('drop', [text, text])).toBe(false)
  expect(document.body.textContent).not.toContain('отпустите')
  expect(getPendingAttachments(boris).map(({ name, mode }) => [name, mode])).toEqual([
    ['a.txt', 'auto'],
    ['a.txt', 'auto'],
  ])

  drag('drop', [text, picture])
  await nextFrame()
  expect(getPendingAttachments(boris)).toHaveLength(2)
  act(() => button('Без сжатия')?.click())
  expect(getPendingAttachments(boris).map(({ mode }) => mode)).toEqual(['auto', 'auto', 'file', 'file'])
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})

test('Enter after a caption takes the golden answer, and sends nothing yet', async () => {
  unmount = mount(<Page />)
  const field = document.querySelector('textarea')!
  field.focus()
  drag('drop', [picture])
  await nextFrame()
  expect(document.activeElement).toBe(field)
  const enter = () => send(field, new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  useSettings.getState().patch({ enterToSend: false })
  expect(enter()).toBe(true) // it begins a new line of the caption
  expect(getPendingAttachments(boris)).toEqual([])
  useSettings.getState().patch({ enterToSend: true })
  expect(enter()).toBe(false)
  expect(getPendingAttachments(boris).map(({ mode }) => mode)).toEqual(['auto'])
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})

test('a dragged text is left to the field below', () => {
  unmount = mount(<Page />)
  expect(drag('drop', [], ['text/plain'])).toBe(true)
})

test.each([
  ['into the field writes the caption there', 110, ['auto']],
  ['elsewhere doesn’t send them', 90, []],
])('whoever clicks %s', async (_where, clientY, modes) => {
  unmount = mount(<Page />)
  const field = document.querySelector('textarea')!
  field.focus()
  drag('drop', [picture])
  await nextFrame()
  field.form!.getBoundingClientRect = () => new DOMRect(0, 100, 200, 50)
  send(document.body, new PointerEvent('pointerdown', { bubbles: true, clientX: 20, clientY }))
  expect(getPendingAttachments(boris).map(({ mode }) => mode)).toEqual(modes)
})
