/*
 * Checks which presses count when they follow one another quickly, and which are taken for the
 * rest of an earlier press. The helpers send pointer, touch, input and key events stamped with
 * `now`, a clock that the tests move by hand, and `clicked` counts the clicks that get through.
 * What matters besides time is the place, what lies there by then, and whether the thing pressed
 * before is still in the page. Key presses are judged by whether their keydown was prevented.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { isQuickSecondHalf, isSecondHalf, takeDoublePressesAsOne } from '@/core/window/meantPresses'

const page = document.createElement('main')
// Called once for all the tests, so whatever it remembers of earlier presses lasts from one test
// to the next. The element itself stays in place; only its content is replaced.
takeDoublePressesAsOne(page as unknown as Window)
document.body.append(page)

let now = 0
const clicked = vi.fn()
beforeEach(() => {
  // Ten seconds part a test from the presses of the one before, or its first press could pass for
  // a second one.
  now += 10_000
  clicked.mockClear()
  page.innerHTML = `<button id="send"></button><button id="microphone"></button><button id="smiley" data-each-press></button>
    <label id="name">Имя <input id="field"></label><p id="text"></p><p id="chosen" data-one-press></p><div id="veil"></div>`
  // Reaches just the elements that are here now. What a test inserts later needs its own listener
  // if its clicks are to count.
  for (const element of page.children) element.addEventListener('click', clicked)
})

/**
 * Unless told otherwise, a press comes 150 ms after the one before, at the same place and by
 * touch.
 */
interface Press {
  after?: number
  x?: number
  pointerType?: string
}

/**
 * Sends one event at the present time without moving the clock, so a test can change the page
 * between pointerdown and click.
 */
function point(type: 'pointerdown' | 'click', target: Node, { x = 100, pointerType = 'touch' }: Press = {}): void {
  const place = { bubbles: true, cancelable: true, clientX: x, clientY: 100, button: 0, detail: 1 }
  const event = new PointerEvent(type, { ...place, pointerType, isPrimary: true })
  // `timeStamp` is read-only and would hold the real time, so the event gets a property of its own
  // that hides it.
  Object.defineProperty(event, 'timeStamp', { value: now })
  target.dispatchEvent(event)
}

/** @param lying what else the page shows at the place of the press before */
function press(id: string, how: Press = {}, lying = id): void {
  // Answers the same element for any coordinates, and looks it up when asked, so an element
  // removed by then gives null.
  document.elementFromPoint = () => document.getElementById(lying)
  // The clock moves before both events, so the pointerdown and the click of one press share a
  // time.
  now += how.after ?? 150
  for (const type of ['pointerdown', 'click'] as const) point(type, document.getElementById(id)!, how)
}

// The number counts the clicks of both presses: 1 means that the second was kept back, 2 that it
// went through. At 150 ms a touch 40 pixels away counts as a press of its own, and so does a mouse
// press 20 pixels away.
it.each<[situation: string, first: string, second: string, clicks: number, how?: Press]>([
  ['the same button', 'send', 'send', 1],
  ['what took its place', 'send', 'microphone', 1],
  ['beside the question that the first one opened', 'send', 'veil', 1],
  ['a button again, after a look', 'send', 'send', 2, { after: 600 }],
  ['the next button', 'send', 'microphone', 2, { x: 140 }],
  ['the next line of a narrow list, with a mouse', 'send', 'microphone', 2, { x: 120, pointerType: 'mouse' }],
  ['where each press counts', 'smiley', 'smiley', 2],
  ['a word, to mark it', 'text', 'text', 2],
  ['a word in a field with a label', 'field', 'field', 2],
  ['a message, where messages are chosen', 'chosen', 'chosen', 1],
])('a second press meets %s', (_situation, first, second, clicks, how) => {
  press(first)
  press(second, how)
  expect(clicked).toHaveBeenCalledTimes(clicks)
})

// The first two presses both count, because the text still lies where the first one landed, so the
// second merely aimed better. The next two add just one click, since the veil no longer lies at
// its place.
it('misses a button and meets it then, or met a veil that is gone', () => {
  press('text')
  press('send', {}, 'text')
  expect(clicked).toHaveBeenCalledTimes(2)
  press('veil', { after: 600 })
  press('send', {}, 'text')
  expect(clicked).toHaveBeenCalledTimes(3)
})

// The first press always counts, so 1 means that the second was kept back even after 900 ms. That
// happens where the pressed button is gone; a button still there can be pressed again, and a field
// to write in takes the press anyway.
it.each([
  ['that is gone with its call', 'data-farewell', true, 'send', 1],
  ['that is still there', 'data-farewell', false, 'hang-up', 2],
  ['of a menu, which has led to another one', 'role="menuitem"', true, 'send', 1],
  ["of a phone's list, which has led to a chat", 'class="chat-row"', true, 'send', 1],
  ['of a notice, which has led back to a cabin', 'class="toast-action"', true, 'send', 1],
  ["of a phone's list, where one writes next", 'class="chat-row"', true, 'field', 2],
])('a slow second press on a button %s', (_which, what, ends, then, clicks) => {
  page.insertAdjacentHTML('beforeend', `<button ${what} id="hang-up"></button>`)
  const hangUp = document.getElementById('hang-up')!
  // Inserted after the setup, so it has no counting listener yet.
  hangUp.addEventListener('click', clicked)
  press('hang-up')
  if (ends) hangUp.remove()
  press(then, { after: 900 })
  expect(clicked).toHaveBeenCalledTimes(clicks)
})

// The presses go on at a steady pace, first on the card that says goodbye, then on what lies
// behind it. At 600 ms two presses meet the card and three meet the send button, the last of them
// 3000 ms after the refusal, and none may count. The last press, after a pause of 2400 ms, must.
it.each([300, 600, 800])('keeps whoever refuses a call, and presses each %s ms, from calling back', (after) => {
  page.insertAdjacentHTML(
    'beforeend',
    '<div class="ui-unasked" id="call"><div id="card"><button id="refuse" data-farewell></button></div></div>',
  )
  press('refuse')
  // The button goes but its card stays for a while, and now carries the mark itself.
  document.getElementById('refuse')!.remove()
  document.getElementById('card')!.toggleAttribute('data-farewell', true)
  // Shared by both loops, so the second goes on at the pace and time where the first stopped.
  let passed = 0
  for (; passed + after < 1800; passed += after) press('card', { after })
  document.getElementById('call')!.remove()
  for (; passed + after < 3300; passed += after) press('send', { after })
  expect(clicked).not.toHaveBeenCalled()
  press('send', { after: 2400 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

// The counterpart of the test above: here nothing in the call was pressed before it began to fade.
// At 700 ms three presses meet the card, then two meet the send button, and at least one of those
// must count.
it.each([300, 400, 700])(
  'lets whoever sees his text behind a call that fades send it, with a press each %s ms',
  (after) => {
    page.insertAdjacentHTML('beforeend', '<div class="ui-unasked" id="call"><div id="card" data-farewell></div></div>')
    for (let passed = 0; passed < 1700; passed += after) press('card', { after })
    document.getElementById('call')!.remove()
    for (let count = 0; count < 2; count++) press('send', { after })
    expect(clicked).toHaveBeenCalled()
  },
)

// Nine presses at 350 ms cover more than three seconds. One click belongs to the first button, so
// exactly one of the nine gets through.
it('lets a hand that goes on for long press what it meets', () => {
  press('send')
  for (let count = 0; count < 9; count++) press('microphone', { after: 350 })
  expect(clicked).toHaveBeenCalledTimes(2)
})

// Two answers are compared here: whether a press is a quick second half, and whether its click
// counts. The press at 700 ms is no longer quick, yet its click is still kept back. Once new text
// is written, a press after 550 ms counts.
it('keeps a slow second press on what sends from the microphone, but nobody from speaking or sending the next text', () => {
  const quick: boolean[] = []
  const microphone = document.getElementById('microphone')!
  microphone.addEventListener('pointerdown', (event) => quick.push(isQuickSecondHalf({ nativeEvent: event })))
  document.getElementById('send')!.toggleAttribute('data-farewell', true)
  press('send')
  document.getElementById('send')!.remove()
  for (const after of [300, 700]) press('microphone', { after })
  expect(clicked).toHaveBeenCalledTimes(1)
  document.getElementById('field')!.dispatchEvent(new InputEvent('input', { bubbles: true })) // the next text
  press('microphone', { after: 550 })
  expect(clicked).toHaveBeenCalledTimes(2)
  expect(quick).toEqual([true, false, false])
})

it('answers no call that came up under a finger that rested there', () => {
  press('text')
  clicked.mockClear()
  page.insertAdjacentHTML('beforeend', '<div class="ui-unasked"><button id="answer"></button></div>')
  const answer = document.getElementById('answer')!
  answer.addEventListener('click', clicked)
  // A click without a pointerdown of its own: the finger went down on the text, before this button
  // existed.
  answer.dispatchEvent(new PointerEvent('click', { bubbles: true, detail: 1 }))
  expect(clicked).not.toHaveBeenCalled()
  press('answer', { after: 900 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

// The finger goes down on one thing and the click arrives at the send button. Whether it counts
// depends on what lies at the place of the pointerdown: the held thing itself means a near miss or
// a redraw, something else means that the button came there meanwhile.
it.each([
  ['came there while it held another one', 'microphone', 'send', 0],
  ['came there while it rested on a text', 'text', 'send', 0],
  ['it only just missed', 'text', 'text', 1],
  ['was drawn anew under it', 'send', 'send', 1],
])('lets go of a button that %s', (_which, held, lying, clicks) => {
  const begun = document.getElementById(held)!
  begun.innerHTML = '<i></i>'
  point('pointerdown', held === 'text' ? begun : begun.firstChild!)
  // The same markup makes a new node, so the one that was pressed is no longer in the page
  // although its button is.
  begun.innerHTML = '<i></i>'
  document.elementFromPoint = () => document.getElementById(lying)
  point('click', document.getElementById('send')!)
  expect(clicked).toHaveBeenCalledTimes(clicks)
})

// The held button is gone, so its name has to tell: a button with the same label passes for the
// old one drawn anew, one with another label for a newcomer.
it.each([
  ['another one came', 'Звук каюты', 0],
  ['it was drawn anew', 'Войти', 1],
])('lets go of a button that went under the finger, where %s', (_what, name, clicks) => {
  page.insertAdjacentHTML('beforeend', '<button id="join" data-farewell aria-label="Войти"></button>')
  point('pointerdown', document.getElementById('join')!)
  document.getElementById('join')!.remove()
  document.getElementById('send')!.setAttribute('aria-label', name)
  point('click', document.getElementById('send')!)
  expect(clicked).toHaveBeenCalledTimes(clicks)
})

// A hold of 650 ms ends in a touchend and no click, so the number counts just the press that
// follows. The menu keeps a press back at 300 ms but not at 700, while the button that was held
// itself takes one at 300.
it.each([
  ['the menu that it opened', 'veil', 300, 0],
  ['the menu that it opened, after a look', 'veil', 700, 1],
  ['the same button, which wants no hold', 'send', 300, 1],
])('a press after a long one meets %s', (_which, lying, after, clicks) => {
  point('pointerdown', document.getElementById('send')!)
  // Set before the finger lifts, as a menu opens during the hold.
  document.elementFromPoint = () => document.getElementById(lying)
  now += 650
  const lift = new TouchEvent('touchend', { bubbles: true, changedTouches: [{ clientX: 104, clientY: 100 } as Touch] })
  Object.defineProperty(lift, 'timeStamp', { value: now })
  document.getElementById('send')!.dispatchEvent(lift)
  press(lying, { after })
  expect(clicked).toHaveBeenCalledTimes(clicks)
})

/**
 * Writing is stamped with the present time and doesn't move the clock.
 */
function write(field = 'field'): void {
  const event = new Event('input', { bubbles: true })
  Object.defineProperty(event, 'timeStamp', { value: now })
  document.getElementById(field)!.dispatchEvent(event)
}

// Writing inside what came up shows that it has been noticed, so a button beside the field takes a
// press 300 ms later.
it('takes a press at once in what came up late, when he writes there', () => {
  press('text')
  clicked.mockClear()
  page.insertAdjacentHTML(
    'beforeend',
    '<div class="ui-unasked"><input id="question" /><button id="answer"></button></div>',
  )
  document.getElementById('answer')!.addEventListener('click', clicked)
  now += 300
  write('question')
  press('answer', { after: 300, x: 300 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

// Presses 200 ms apart are kept from the call wherever they land, as each has a different place.
// After one pause of 600 ms the hand is free again: the next press counts, and so does another
// just 200 ms after it.
it.each([
  ['runs over the smileys', () => press('smiley')],
  ['types on the phone’s keyboard, which folds away', () => write()],
])('answers no call with a hand that %s, until it has paused', (_, begin) => {
  begin()
  page.insertAdjacentHTML('beforeend', '<div class="ui-unasked"><button id="answer"></button><i id="mute"></i></div>')
  for (const id of ['answer', 'mute']) document.getElementById(id)!.addEventListener('click', clicked)
  press('veil', { after: 200, x: 200 }) // the call still lets presses through
  clicked.mockClear()
  for (const x of [100, 200, 300]) press('answer', { after: 200, x })
  expect(clicked).not.toHaveBeenCalled()
  press('answer', { after: 600 })
  press('mute', { after: 200, x: 200 })
  expect(clicked).toHaveBeenCalledTimes(2)
})

// Tab moves the focus on purpose, so a press 100 ms later counts although text was being written
// just before.
it('answers a call at once for whoever was led there by Tab', () => {
  write()
  page.insertAdjacentHTML('beforeend', '<div class="ui-unasked"><button id="answer"></button></div>')
  document.getElementById('answer')!.addEventListener('click', clicked)
  write()
  document.getElementById('field')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }))
  press('answer', { after: 100 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

// The call is there before the first press. The second press is kept back, but of the four that
// follow at 300 ms exactly one answers, so pressing on doesn't shut the hand out for good.
it('answers a call that let the first presses through, with a hand that presses on', () => {
  page.insertAdjacentHTML('beforeend', '<div class="ui-unasked"><button id="answer"></button></div>')
  press('text')
  document.getElementById('answer')!.addEventListener('click', clicked)
  clicked.mockClear()
  press('answer', { after: 300 }) // the second half of a double press
  expect(clicked).not.toHaveBeenCalled()
  for (let count = 0; count < 4; count++) press('answer', { after: 300 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

it('keeps a hurried hand that answers again and again from what comes there', () => {
  page.insertAdjacentHTML('beforeend', '<div data-farewell><button id="answer"></button></div>')
  press('answer', { pointerType: 'mouse' })
  document.getElementById('answer')!.parentElement!.remove()
  // They add up to 2400 ms, and the longest gap is 600.
  const hurried = [300, 400, 300, 400, 400, 600] // the last one after the time that a farewell takes
  // The places alternate between 120 and 90, so they lie 30 pixels apart. Distance alone would
  // make such mouse presses count, but not where something has just said goodbye.
  for (const [index, after] of hurried.entries())
    press('send', { after, x: index % 2 ? 90 : 120, pointerType: 'mouse' })
  expect(clicked).not.toHaveBeenCalled()
  press('send', { after: 1100, pointerType: 'mouse' }) // and after a look he shares his screen
  expect(clicked).toHaveBeenCalledTimes(1)
})

// The pressed element stays in the page and merely gets a button inside, so its being there still
// proves nothing. Three presses at 300 ms are kept back, and one after 600 ms counts.
it('keeps a press on an empty place from the button that comes there', () => {
  page.insertAdjacentHTML('beforeend', '<div id="band"></div>')
  for (let count = 0; count < 2; count++) press('band', { after: 300 })
  document.getElementById('band')!.innerHTML = '<button id="share"></button>'
  document.getElementById('share')!.addEventListener('click', clicked)
  for (let count = 0; count < 3; count++) press('share', { after: 300 })
  expect(clicked).not.toHaveBeenCalled()
  press('share', { after: 600 })
  expect(clicked).toHaveBeenCalledTimes(1)
})

// The last of the five comes 1200 ms after the first and is still kept back, so the gap between
// neighbours matters, not the time since the first.
it('takes a hand that presses on and on for one press, and each key for itself', () => {
  for (let count = 0; count < 5; count++) press('send', { after: 300 })
  expect(clicked).toHaveBeenCalledTimes(1)
  // A click made by script has a `detail` of 0, like one made by a key, where a pointer's click
  // has 1.
  document.getElementById('send')!.click()
  expect(clicked).toHaveBeenCalledTimes(2)
})

// The answer is already there at pointerdown, before any click. It is true for the quick press on
// the other button and false again after 600 ms.
it('tells whoever follows the pointer, so that a long second press doesn’t record either', () => {
  const held: boolean[] = []
  for (const id of ['send', 'microphone'])
    document
      .getElementById(id)!
      .addEventListener('pointerdown', (event) => held.push(isSecondHalf({ nativeEvent: event })))
  press('send')
  press('microphone')
  press('microphone', { after: 600 })
  expect(held).toEqual([false, true, false])
})

interface KeyPress {
  key?: string
  after?: number
  repeat?: boolean
  /** Pressed between the two. */
  between?: string
}

// True means that the second keydown was left alone. A held key repeats, and its repeats are kept
// from whatever came into focus since, even after 900 ms, but not from the button on which the
// hold began.
it.each<[situation: string, first: string, second: string, counts: boolean, how?: KeyPress]>([
  ['what got the focus by it', 'send', 'field', false],
  ['the same button', 'send', 'send', false],
  ['the field that the search led to, held', 'name', 'field', false, { after: 900, repeat: true }],
  ['what a menu has opened, held', 'send', 'smiley', false, { key: ' ', after: 900, repeat: true }],
  ['the button to talk with, held', 'microphone', 'microphone', true, { key: ' ', after: 900, repeat: true }],
  ['what comes once a call is over', 'hang-up', 'field', false, { after: 1400 }],
  ['a button of the call that is still there', 'hang-up', 'hang-up', true, { after: 700 }],
  ['the field again: two lines', 'field', 'field', true],
  ['the next button, after Tab', 'send', 'microphone', true, { between: 'Tab' }],
  ['another one, after a look', 'send', 'microphone', true, { after: 600 }],
  ['where each press counts', 'smiley', 'smiley', true],
])('a second Enter or Space meets %s', (_situation, first, second, counts, how = {}) => {
  const { key: pressed = 'Enter', after = 200, repeat = false, between } = how
  page.insertAdjacentHTML('beforeend', '<div data-farewell><button id="hang-up"></button></div>')
  const type = (id: string, key = pressed, isRepeat = false) => {
    // It must be cancelable: dispatchEvent answers false only if a listener prevented the event,
    // and that answer is what the test compares.
    const event = new KeyboardEvent('keydown', { key, repeat: isRepeat, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: now })
    return document.getElementById(id)!.dispatchEvent(event)
  }
  type(first)
  // The call goes only when the second key meets something else; pressed twice, its button has to
  // stay.
  if (first === 'hang-up' && second !== first) document.querySelector('[data-farewell]')!.remove()
  // Tab comes at the same time as the first key, so the pause before the second key is still the
  // whole of `after`.
  if (between) type(first, between)
  now += after
  expect(type(second, pressed, repeat)).toBe(counts)
})
