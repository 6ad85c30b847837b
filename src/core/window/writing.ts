import { isEditingField } from '@/core/mobile/keyboard'
import { isDialogOpen } from '@/core/window/shortcuts'

/*
 * Letters belong to the sentence: what one types stands in the message field, all of it, whatever was pressed before and
 * whatever comes up. No button takes the focus from a mouse press, letters that begin nowhere go to the field, and a
 * question that comes up unasked waits for a pause.
 */

/** After a text, the next one begins within this time. */
const PAUSE_MS = 1500
/** Within a text one stops to think. */
const THOUGHT_MS = 15_000
/** Letters choose something there, or are meant for somebody else: what one tells TRE isn't for the open chat. */
const TAKES_LETTERS = 'select, [role="menu"], [role="listbox"], [role="dialog"]'

let field: HTMLElement | undefined
/** What the last press met. */
let press = { byMouse: false, whileWriting: false }
let lastTouched = -Infinity

/** Makes this the field for all that is typed. The answer ends it. */
export function holdLetters(messageField: HTMLElement): () => void {
  field = messageField
  return () => {
    if (field === messageField) field = undefined
  }
}

/** How long nobody must touch anything until he may be asked, in milliseconds. */
function timeToPause(): number {
  const { value = '' } = (isEditingField() ? document.activeElement : {}) as { value?: string }
  return lastTouched + (value.trim() ? THOUGHT_MS : PAUSE_MS) - performance.now()
}

/** Asks as soon as nobody is writing, which may be at once. The answer takes the question back. */
export function askInPause(ask: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const wait = timeToPause()
    if (wait > 0) timer = setTimeout(look, wait)
    else ask()
  }
  look()
  return () => clearTimeout(timer)
}

const isFocusFree = () => !isEditingField() && !document.activeElement?.closest(TAKES_LETTERS)

function onMouseDown(event: MouseEvent): void {
  if (event.defaultPrevented) press.whileWriting = false // what was pressed has a will of its own
  const onButton = event.target instanceof Element && event.target.closest('button, a, summary')
  // It would keep the focus, and the next Enter or space, meant for the text, would press it again.
  if (field && onButton && press.byMouse && (press.whileWriting || isFocusFree())) event.preventDefault()
}

/** After a press on a message, or on nothing, one writes on; unless he marked words there. */
function onClick(): void {
  if (press.whileWriting && isFocusFree() && !getSelection()?.toString()) field?.focus({ preventScroll: true })
}

function onKeyDown(event: KeyboardEvent): void {
  const { defaultPrevented, key, code, ctrlKey, metaKey, altKey } = event
  const pastes = (ctrlKey || metaKey) && !altKey && code === 'KeyV'
  const writes = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey
  if ((writes || pastes) && !defaultPrevented && isFocusFree() && !isDialogOpen()) field?.focus() // the letter follows
}

if (typeof window !== 'undefined') {
  const noteTouch = () => void (lastTouched = performance.now())
  for (const touch of ['keydown', 'input', 'pointerdown']) window.addEventListener(touch, noteTouch, { capture: true })
  const notePress = ({ pointerType }: PointerEvent) => {
    const byMouse = pointerType === 'mouse'
    press = { byMouse, whileWriting: byMouse && document.activeElement === field }
  }
  window.addEventListener('pointerdown', notePress, { capture: true })
  window.addEventListener('mousedown', onMouseDown)
  window.addEventListener('click', onClick, { capture: true }) // first: what the press opens gives the focus back to there
  window.addEventListener('keydown', onKeyDown)
}
