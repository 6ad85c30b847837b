/** So soon after a press, and so near, comes the second half of a double one: impatient and old hands press all twice. */
const SOON_MS = 500
const NEAR_PX = { mouse: 16, finger: 32 }
/** Whoever isn't sure that he met the button, or has old hands, presses it again. */
const FAREWELL_MS = 1600
/** A call fades as slowly, and what lies behind its button comes only then. */
const CALL_FAREWELL_MS = 2300
/** A hand that goes on for longer means what it meets. */
const LONGEST_MS = 3000

/**
 * What one press is for. Elsewhere two of them are a gesture, which marks a word, zooms or answers. Whatever else acts
 * when it is pressed says so with `data-one-press`.
 */
const CONTROL = `button, a, summary, label, [role="button"], [data-one-press],
  input:is([type="checkbox"], [type="radio"], [type="color"], [type="file"])`
const FIELD = 'input, textarea, select, [contenteditable]'
/** Here each press counts, however quick: smileys, skipping in music, zooming. */
const EACH_COUNTS = '[data-each-press]'
/** It comes up by itself, as a call. */
const UNASKED = '.ui-unasked'
/** What is pressed here may go, and leave its place to something else. */
const WITH_FAREWELL = '[data-farewell], [data-farewell] button'
/**
 * A menu goes too, and so do a phone's list of chats and a notice. Under the hand that hasn't moved may lie then whom to
 * forward to, «Перезвонить» or «Звук каюты». Keys choose slowly there.
 */
const GOES_WHEN_PRESSED = `${WITH_FAREWELL}, [role="menuitem"], .chat-row, .toast-action`

interface FirstHalf {
  began: number
  /** Of the last press that belongs to it: a hand may press on and on. */
  at: number
  /** The same without slow ones: who looks between his presses means the next one before long. */
  quickAt: number
  target: Element
  fading: Element | null
  farewellMs: number
  /** It met a call that fades, and shows what lies behind. Whoever wants something there presses until that answers. */
  isVain: boolean
}

interface Press extends FirstHalf {
  x: number
  y: number
}

const isSoonSince = (at = -Infinity, now: number) => now - at < SOON_MS
const isSoon = ({ at }: FirstHalf, now: number) => isSoonSince(at, now)
const isGone = (element: Element | null) => element?.isConnected === false || element?.checkVisibility?.() === false
const isOnFarewell = (target: Element) => target.closest('[data-farewell]') !== null && !isOnControl(target)

function beginHalf(at: number, target: Element, goes: string): FirstHalf {
  const isVain = isOnFarewell(target)
  const farewellMs = target.closest(UNASKED) ? CALL_FAREWELL_MS : FAREWELL_MS
  return { began: at, at, quickAt: at, target, fading: isVain ? null : target.closest(goes), farewellMs, isVain }
}

const isSoonAfter = (first: FirstHalf, now: number) =>
  isSoon(first, now) || (isGone(first.fading) && now - first.quickAt < first.farewellMs)
/** Whoever refused a call may go on until he sees that it is gone. What it had covered he never means, but the next call. */
const goesOnForLong = (first: FirstHalf, now: number, target: Element) =>
  now - first.began >= LONGEST_MS && (!isGone(first.fading) || target.closest(UNASKED) !== null)

/** One more press of a hand that goes on belongs to what its first one met. */
function goOn(first: FirstHalf, at: number, target: Element): void {
  if (first.isVain) return
  if (isSoon(first, at) || isOnFarewell(target)) first.quickAt = at
  first.at = at
}

/** What opens by holding does so then, or later. */
const HELD_MS = 400

/** What a press opens is there so soon, as a rule. */
const OPENED_MS = 250
let pressing = false
let pressedAt = -Infinity

/** Whether what opens now answers a press. Else it may come up under a finger that is on its way to something else. */
export const isAskedFor = (): boolean => pressing || performance.now() - pressedAt < OPENED_MS

const nameOf = (control: Element) => control.getAttribute('aria-label') ?? control.textContent

const isElement = (target: EventTarget | null): target is Element => target !== null && 'closest' in target

function isOnControl(target: Element): boolean {
  const control = target.closest(CONTROL)
  const field = target.closest(FIELD)
  return control !== null && (!field || field === control || !control.contains(field)) // a label around a text field
}

/** Whether the second of two presses is meant for what it meets. */
function isMeant(first: Press, target: Element): boolean {
  if (target.closest(EACH_COUNTS)?.contains(first.target)) return true
  if (isOnControl(first.target)) return false
  const there = first.target.ownerDocument.elementFromPoint(first.x, first.y)
  return there !== null && first.target.contains(there) && !isOnControl(there) // a button has come there since
}

interface KeyPress extends FirstHalf {
  key: string
}

/**
 * Whoever presses Enter twice, or holds it, means what the first one met. That often closes by it, and leaves the focus to
 * a half-written text or to the button that calls.
 */
function takeDoubleKeysAsOne(page: Window): void {
  let last: KeyPress | undefined

  const isMeant = (first: KeyPress, target: Element) =>
    target.closest(EACH_COUNTS)?.contains(first.target) || (target === first.target && !isOnControl(target))
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target, timeStamp: at, repeat, isComposing } = event
    if (isComposing || ['Shift', 'Control', 'Alt', 'Meta'].includes(key)) return
    if (!isElement(target) || (key !== 'Enter' && key !== ' ')) return void (last = undefined)
    const isHeldOn = repeat && (key === 'Enter' || target !== last?.target) // a held Space may talk, where it was pressed
    const isSecond = last?.key === key && (isHeldOn || (!repeat && isSoonAfter(last, at)))
    if (last && isSecond && !isMeant(last, target)) {
      goOn(last, at, target)
      event.preventDefault()
      event.stopImmediatePropagation()
    } else last = { ...beginHalf(at, target, WITH_FAREWELL), key }
  }
  page.addEventListener('keydown', onKeyDown, true)
  page.addEventListener('input', () => (last = undefined), true) // also what was pasted or spoken
}

const secondHalves = new WeakMap<Event, 'quick' | 'slow'>()

/** For whoever follows the pointer itself: whether what it begins here belongs to the press before. */
export const isSecondHalf = ({ nativeEvent }: { nativeEvent: Event }): boolean => secondHalves.has(nativeEvent)
/** The same where a slow one that lasts is meant, since somebody speaks meanwhile. */
export const isQuickSecondHalf = ({ nativeEvent }: { nativeEvent: Event }): boolean =>
  secondHalves.get(nativeEvent) === 'quick'

/**
 * The second half of a double press belongs to what the first one met. Else it would undo what that one did, or press
 * whatever came there since. Time and place decide, since Android may call each tap the first one.
 *
 * Of such a press only those hear who follow the pointer itself: holding and dragging go on.
 */
export function takeDoublePressesAsOne(page: Window = window): void {
  let last: Press | undefined
  let isSecond = false
  let began: { on: Element; at: number; x: number; y: number } | undefined
  /** When it last typed or pressed, and what had come up by itself before it began to do so on and on. */
  let hand: { began: number; at: number; seen: readonly Element[] } = { began: -Infinity, at: -Infinity, seen: [] }
  /** What came up by itself, or late on a slow computer, and is written in: he has seen it. */
  let writtenIn: Element | null = null
  takeDoubleKeysAsOne(page)

  const noteHand = ({ timeStamp: at, target }: Event) => {
    if (!isElement(target)) return
    if (isSoonSince(hand.at, at)) hand.at = at
    else hand = { began: at, at, seen: [...target.ownerDocument.querySelectorAll(UNASKED)] }
  }
  /** A hand that types, or runs over the smileys, goes on for a moment when a call comes up under it. */
  const cameMeanwhile = (target: Element, now: number) => {
    const unasked = target.closest(UNASKED)
    return unasked !== null && unasked !== writtenIn && isSoonSince(hand.at, now) && !hand.seen.includes(unasked)
  }
  /** A call that was there already let his first presses through: whoever presses on and on means it. */
  const isAwaited = (first: Press, target: Element, now: number) => {
    const unasked = target.closest(UNASKED)
    return (
      unasked !== null && !isOnControl(first.target) && !isSoonSince(hand.began, now) && hand.seen.includes(unasked)
    )
  }

  /**
   * A finger that rested, or held something, presses nothing that came there meanwhile: it neither answers a call nor ends
   * one. What was drawn anew still counts, and so does a button that it only just missed.
   */
  const cameUnderFinger = (target: Element) => {
    if (!began) return false
    const { on, x, y } = began
    const unasked = target.closest(UNASKED)
    const control = target.closest(CONTROL)
    if (!on.isConnected) return on.matches(WITH_FAREWELL) && control !== null && nameOf(control) !== nameOf(on)
    const isThere = () => control?.contains(target.ownerDocument.elementFromPoint(x, y))
    return (unasked && !unasked.contains(on)) || (control && !control.contains(on) && isThere())
  }

  const onPointerDown = (event: PointerEvent) => {
    const { target, timeStamp, clientX, clientY, pointerType, isPrimary, button } = event
    if (!isPrimary) return
    began = isElement(target)
      ? { on: target.closest(CONTROL) ?? target, at: timeStamp, x: clientX, y: clientY }
      : undefined
    // A narrow list has its next line close by. Where the pressed button is gone, a hurried hand still aims at all of it.
    const isHurried = (first: Press) => isSoon(first, timeStamp) && isGone(first.target)
    const near = (first: Press) => NEAR_PX[pointerType === 'mouse' && !isHurried(first) ? 'mouse' : 'finger']
    const isRepeated = (first: Press, where: Element) =>
      isSoonAfter(first, timeStamp) &&
      !goesOnForLong(first, timeStamp, where) &&
      Math.hypot(clientX - first.x, clientY - first.y) < near(first) &&
      !isMeant(first, where) &&
      !isAwaited(first, where, timeStamp) &&
      (isSoon(first, timeStamp) || isOnControl(where) || !where.closest(FIELD)) // he begins to write in what he opened
    isSecond =
      button === 0 &&
      isElement(target) &&
      (cameMeanwhile(target, timeStamp) || (last !== undefined && isRepeated(last, target)))
    if (isSecond) secondHalves.set(event, isSoonSince(last?.at, timeStamp) ? 'quick' : 'slow')
  }
  const onPointer = ({ type }: PointerEvent) => {
    pressing = type === 'pointerdown'
    pressedAt = performance.now()
  }
  const drop = (event: Event) => {
    if (!isSecond) return
    event.stopImmediatePropagation()
    if (event.type !== 'touchstart') event.preventDefault() // nor does it take the focus; a list still scrolls
  }
  const onClick = (event: MouseEvent) => {
    const { target, timeStamp: at, clientX: x, clientY: y, detail } = event
    if (detail === 0 || !isElement(target)) return // a key, a screen reader or the program itself
    if (cameUnderFinger(target)) {
      event.stopImmediatePropagation()
      return event.preventDefault()
    }
    if (!isSecond) last = { ...beginHalf(at, target, GOES_WHEN_PRESSED), x, y }
    else if (last) goOn(last, at, target)
    noteHand(event)
    drop(event)
  }
  /**
   * What a hold opens lies under the finger by then, and makes no click. Old hands hold each press, and press again where
   * nothing seemed to happen.
   */
  const onLift = ({ timeStamp: at, changedTouches: [touch] }: TouchEvent) => {
    if (!began || !touch || at - began.at < HELD_MS) return
    const { on, x, y } = began
    const there = on.ownerDocument.elementFromPoint(x, y)
    const hasMoved = Math.hypot(touch.clientX - x, touch.clientY - y) > NEAR_PX.mouse
    if (!hasMoved && !on.contains(there)) last = { ...beginHalf(at, on, GOES_WHEN_PRESSED), fading: null, x, y }
  }
  /** Whoever has written since looked there again: the next short text leaves within a second or two. */
  const onInput = (event: Event) => {
    if (last) last.fading = null
    if (isElement(event.target)) writtenIn = event.target.closest(UNASKED)
    noteHand(event)
  }
  /** Tab leads to what came up. */
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') hand.at = -Infinity
  }
  page.addEventListener('input', onInput, true)
  page.addEventListener('keydown', onKeyDown, true)
  page.addEventListener('pointerdown', onPointerDown, true)
  for (const type of ['pointerdown', 'pointerup', 'pointercancel'] as const)
    page.addEventListener(type, onPointer, true)
  page.addEventListener('touchstart', drop, { capture: true, passive: true })
  for (const type of ['touchend', 'touchcancel'] as const) page.addEventListener(type, onLift, true)
  page.addEventListener('mousedown', drop, true)
  page.addEventListener('click', onClick, true)
  page.addEventListener('dblclick', drop, true)
}
