import { isEditingField } from '@/core/mobile/keyboard'
import { typesOnScreen } from '@/core/platform/detect'
import { isDialogOpen } from '@/core/window/shortcuts'

/*
 * Letters belong to the sentence: what one types stands in the message field, all of it, whatever was pressed before and
 * whatever comes up. No button takes the focus from a mouse press, and letters that begin nowhere go to the field. What
 * comes up unasked waits for a pause if it can, and leaves the focus where he writes until he turns to it.
 */

/** After a text, the next one begins within this time. */
const PAUSE_MS = 1500
/** Within a text one stops to think. */
const THOUGHT_MS = 15_000
/** Letters choose something there, or are meant for somebody else: what one tells TRE isn't for the open chat. */
const TAKES_LETTERS = 'select, [role="menu"], [role="listbox"], [role="dialog"]:not([aria-modal="false"])'

/** Mostly one. A cabin's chat may stand beside another one. */
let fields: readonly HTMLElement[] = []
/** Of the last press: where he was writing then. */
let press: { byMouse: boolean; field?: HTMLElement } = { byMouse: false }
let lastTouched = -Infinity

/** Adds a message field for what is typed around it. The answer takes it away. */
export function holdLetters(field: HTMLElement): () => void {
  fields = [...fields, field]
  return () => void (fields = fields.filter((other) => other !== field))
}

/** The field of the chat that has the focus; none where it could be somebody else's. */
export function fieldNear(element: Element | null): HTMLElement | undefined {
  for (let around = element; around; around = around.parentElement) {
    const near = fields.filter((field) => around.contains(field))
    if (near.length > 0) return near.length === 1 ? near[0] : undefined
  }
  return undefined
}

/** How long nobody must touch anything until he may be asked, in milliseconds. */
function timeToPause(): number {
  const { value = '' } = (isEditingField() ? document.activeElement : {}) as { value?: string }
  return lastTouched + (value.trim() ? THOUGHT_MS : PAUSE_MS) - performance.now()
}

/** Since he last pressed something, a question came up that had waited. */
let isInterrupted = false

/** Whether what comes up now had waited for a pause: nobody has asked for it. */
export const cameInPause = (): boolean => isInterrupted

/** Nobody reads a question in less. */
const READING_MS = 1000
/** The last question that came in a pause. */
let lastAsked = { at: -Infinity, askAnew: () => {} }

/**
 * A press, or a phone's step back, has closed a question. If it was on its way to something else as that came up, the
 * question counts as unasked.
 */
export function notePassedBy(): void {
  lastTouched = performance.now() // a step back is no press
  if (performance.now() - lastAsked.at < READING_MS) lastAsked.askAnew()
}

/**
 * Asks as soon as nobody is writing, talks or answers something else, which may be at once. The answer takes it back.
 * `askAnew`: for a question that a press closed before anybody could read it.
 */
export function askInPause(ask: () => void, askAnew = () => {}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const wait = isDialogOpen() ? PAUSE_MS : timeToPause()
    if (wait > 0) timer = setTimeout(look, Math.min(wait, PAUSE_MS)) // a text that is sent ends the thought
    else {
      isInterrupted = true
      lastAsked = { at: performance.now(), askAnew }
      ask()
    }
  }
  look()
  return () => clearTimeout(timer)
}

let lastLetterAt = -Infinity
let lastStrayAt = -Infinity
const isJustNow = (at: number) => performance.now() - at < PAUSE_MS

function noteKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  const writes = (key.length === 1 || key === 'Backspace') && !ctrlKey && !metaKey && !altKey
  if (!writes) {
    lastLetterAt = -Infinity // any other key may have asked for what comes up next
    isInterrupted = false
  } else if (isEditingField()) lastLetterAt = performance.now()
  if (writes && key !== ' ' && !isEditingField()) lastStrayAt = performance.now()
  else if (key !== ' ' && key !== 'Enter') lastStrayAt = -Infinity
}

/** Until then letters belong to what has gone in mid-word. */
let restEnds = -Infinity
/** How long nobody should get them, in milliseconds. */
export const restOfLetters = (): number => Math.max(0, restEnds - performance.now())

/**
 * For what takes letters for somebody else and may go in mid-word, as a session with another computer: the rest, perhaps
 * of a password, goes nowhere until he pauses or presses something. The answer is to be called when it goes.
 */
export function writeElsewhere(page: Document): () => void {
  let lastAt = -Infinity
  const note = ({ type, target, altKey }: KeyboardEvent | PointerEvent) => {
    const isAsked = type === 'pointerdown' || altKey || (target as Element).closest('button') // he may close it so
    lastAt = isAsked ? -Infinity : performance.now()
  }
  const stop = new AbortController()
  for (const type of ['keydown', 'pointerdown'] as const)
    page.addEventListener(type, note, { capture: true, signal: stop.signal })
  return () => {
    stop.abort()
    restEnds = lastAt + PAUSE_MS
  }
}

function dropRest(event: KeyboardEvent): void {
  if (restOfLetters() === 0) return
  restEnds = performance.now() + PAUSE_MS
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** The field that has the focus. */
export const fieldInUse = (): HTMLElement | undefined =>
  isEditingField() ? (document.activeElement as HTMLElement) : undefined

/** Whether what comes up now does so in mid-sentence. A phone's keyboard makes room once he stops for a moment. */
export const interruptsWriting = (): boolean =>
  isEditingField() && (isJustNow(lastLetterAt) || (isInterrupted && !typesOnScreen()))

const isFocusFree = () => !isEditingField() && !document.activeElement?.closest(TAKES_LETTERS)

function onMouseDown(event: MouseEvent): void {
  if (event.defaultPrevented) press.field = undefined // what was pressed has a will of its own
  const isOn = (things: string) => event.target instanceof Element && event.target.closest(things) !== null
  // It would keep the focus, and the next Enter or space, meant for the text, would press it again. A menu gives the
  // focus back to where it was, and is about the words that were marked before.
  const takesNone = event.button === 2 ? !isOn('input, textarea, [contenteditable]') : isOn('button, a, summary')
  if (fields.length > 0 && takesNone && press.byMouse && (press.field || isFocusFree())) event.preventDefault()
}

/** As much room as the buttons beside a field take. */
const BUTTONS_PX = 96
/** Whoever presses another chat behind a call that rings means the next words for that one. */
function isBesideChat({ clientX }: MouseEvent): boolean {
  const { left = 0, right = Infinity } = press.field?.getBoundingClientRect() ?? {}
  return clientX < left - BUTTONS_PX || clientX > right + BUTTONS_PX
}

/** After a press on a message, beside a question that came up, or on nothing, one writes on; unless he marked words. */
function onPress(event: MouseEvent): void {
  if (isDialogOpen() && isBesideChat(event)) return
  const isBesideQuestion = () => document.activeElement?.matches('[aria-modal="true"]') // any other covers the field
  if ((isFocusFree() || isBesideQuestion()) && !getSelection()?.toString()) press.field?.focus({ preventScroll: true })
}

function onClick(event: MouseEvent): void {
  if (event.detail > 0) return onPress(event)
  // Whoever types and doesn't see that a button has the focus means the space, or the Enter, for his text.
  if (!event.isTrusted || isEditingField() || !isJustNow(lastStrayAt)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Whoever went there by the arrows believes that he writes to that one: then nobody gets his letters. */
const isAtOtherChat = () => document.activeElement?.matches('.chat-row:not([aria-current]), .message-hit') ?? false

function onKeyDown(event: KeyboardEvent): void {
  const { defaultPrevented, key, code, ctrlKey, metaKey, altKey } = event
  const pastes = (ctrlKey || metaKey) && !altKey && code === 'KeyV'
  const writes = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey
  if ((writes || pastes) && !defaultPrevented && isFocusFree() && !isDialogOpen() && !isAtOtherChat())
    fieldNear(document.activeElement)?.focus() // the letter follows
}

/** Browsers take back what was written last on the page: after a search's letters the draft, and the cursor goes there. */
function onBeforeInput(event: InputEvent): void {
  const isElsewhere = isEditingField() && !document.activeElement!.contains(event.target as Node)
  if (isElsewhere && event.inputType.startsWith('history')) event.preventDefault()
}

if (typeof window !== 'undefined') {
  const noteTouch = () => void (lastTouched = performance.now())
  for (const touch of ['keydown', 'input', 'pointerdown']) window.addEventListener(touch, noteTouch, { capture: true })
  const noteInput = () => {
    if (isEditingField()) lastLetterAt = performance.now()
  }
  window.addEventListener('input', noteInput, { capture: true }) // a phone's keyboard doesn't name its keys
  window.addEventListener('keydown', dropRest, { capture: true })
  window.addEventListener('keydown', noteKey, { capture: true })
  const notePress = ({ pointerType }: PointerEvent) => {
    isInterrupted = false
    restEnds = -Infinity
    const byMouse = pointerType === 'mouse'
    press = { byMouse, field: byMouse ? fields.find((field) => field === document.activeElement) : undefined }
  }
  window.addEventListener('pointerdown', notePress, { capture: true })
  window.addEventListener('mousedown', onMouseDown)
  window.addEventListener('click', onClick, { capture: true }) // first: what the press opens gives the focus back to there
  window.addEventListener('keydown', onKeyDown)
  window.addEventListener('beforeinput', onBeforeInput)
}
