/*
 * Mounts the message list of a chat and checks it by what a user sees and does: quotes, menus,
 * taps and swipes, scrolling, loading of the archive, selection and the names of authors. The
 * setup puts contacts into the session store and mounts three messages. A test that needs others
 * calls `unmount()` and stores the result of its own `mount` in the same variable, so that the
 * teardown removes whatever was mounted last. Time runs on fake timers, and tests about scrolling
 * give the log element its sizes by hand. The stores outlive a test, so what a test changes in
 * them is put back afterwards.
 */
import { act, useState } from 'react'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { MessageList } from '@/chat/messages/MessageList'
import { requestScrollToBottom } from '@/chat/text/chatEvents'
import { rememberUnreadAnchor } from '@/chat/text/unreadAnchors'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { toastRoot } from '@/core/notify/toast'
import { makeId } from '@/core/ids'
import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { handleBackNavigation } from '@/core/window/backNavigation'
import { saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { mount, press, send } from '@/look/testing/mount'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { byMessage, NO_CHANGES, useTextOutbox } from '@/xmpp/outbox/outboxStore'

const me = 'me@a.test'
const peer = 'anna@a.test'
/**
 * The body defaults to the id, so a test can find a row by the same word that it expects as its
 * text. `fields` is spread last and overrides any default.
 */
const message = (id: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: peer,
  to: me,
  body: id,
  ts: 1,
  mine: false,
  encrypted: true,
  ...fields,
})
/**
 * Times rise in list order, with the deleted message in the middle. Messages that tests add take
 * later times, so that they belong at the end.
 */
const messages = [
  message('первое', { ts: 1 }),
  message('удалённое', { ts: 2, retracted: true }),
  message('второе', { ts: 3 }),
]

/**
 * Shared by all tests: whoever mounts another list must unmount the old one first, or two lists
 * would answer the same `document` queries.
 */
let unmount = () => {}
/**
 * Taken once as the module loads, before a test has touched the store. The teardown puts it back
 * with `true`, which replaces the state rather than merging, so keys that a test added vanish too.
 */
const before = useSession.getState()

// The fake clock is installed before the mount, so that timers the list starts while mounting are
// under the test's control as well. Anna's archive counts as loaded and complete; tests about
// loading unset that themselves. Boris is there as somebody to forward to.
beforeEach(() => {
  vi.useFakeTimers()
  useSession.setState({
    jid: `${me}/here`,
    contacts: [
      { jid: peer, name: 'Анна', mamLoaded: true, mamComplete: true },
      { jid: 'boris@a.test', name: 'Борис' },
    ],
  })
  unmount = mount(<MessageList messages={messages} peerJid={peer} peerName="Анна" />)
})
// The list goes first, while the clock is still fake and the stores still hold what it was drawn
// from; resetting them earlier would render it once more.
afterEach(() => {
  unmount()
  toastRoot().remove()
  replyDraftStore.getState().clearReply()
  useSession.setState(before, true)
  vi.useRealTimers()
})

const row = (id: string) => document.querySelector<HTMLElement>(`[data-msg-id="${id}"] .msg-text`)!
/**
 * The event's own time would come from outside the fake clock. With `Date.now()` as its stamp,
 * advancing the timers by 300 ms also puts 300 ms between two clicks.
 */
const click = (id: string) =>
  send(row(id), Object.defineProperty(new MouseEvent('click', { bubbles: true }), 'timeStamp', { value: Date.now() }))
const quickPicker = () => document.querySelector('[aria-label="Быстрые реакции"]')
/**
 * Gives an empty array when no menu is open, so `toEqual([])` means that it is closed.
 */
const menu = () => [...document.querySelectorAll('[role="menuitem"]')].map((item) => item.textContent)

/**
 * Builds a plain event and attaches the touch list to it. At `touchend` the finger has left, so
 * the list is empty and the coordinates passed are ignored. The target is the row `первое` in
 * every call.
 */
function touch(type: string, x: number, y: number): void {
  const event = new Event(type, { bubbles: true })
  Object.assign(event, { touches: type === 'touchend' ? [] : [{ clientX: x, clientY: y }] })
  send(row('первое'), event)
}

describe('a message', () => {
  const showQuote = (): HTMLElement => {
    // The answer claims other things than the list holds: it names me as the author and gives
    // other words, while `первое` was written by Anna. The same array goes to the store and to the
    // props, so the quoted message can be found in either.
    const answer = message('ответ', { ts: 4, replyToId: 'первое', replyToFrom: me, replyToBody: 'Долг верну' })
    const all = [...messages, answer]
    unmount()
    useSession.setState({ messages: { [conversationKey(me, peer)]: all } })
    unmount = mount(<MessageList messages={all} peerJid={peer} peerName="Анна" />)
    return document.querySelector<HTMLElement>('.msg-quote')!
  }

  it('quotes under the name of whoever wrote the words, not of whom the answer names', () => {
    // Name and text run together in `textContent`: "Анна" and "первое". Had the answer's own
    // fields been used, my name and "Долг верну" would stand here.
    expect(showQuote().textContent).toBe('Аннапервое')
  })

  it('leads to its quote by Tab, which passes by all quotes on the way from the field to the chats', () => {
    const quote = showQuote()
    // A quote is no Tab stop by itself, or Tab would have to walk through each quote in the chat.
    // It can be reached once its message has the focus and Tab is pressed there.
    expect(quote.tabIndex).toBe(-1)
    quote.closest<HTMLElement>('.msg')!.focus()
    press('Tab')
    expect(document.activeElement).toBe(quote)
  })

  it('shows a long text in parts, and leaves nothing out between them', () => {
    // The length is 17 for the link and its space, 1500 × 19 for the repeated words with a joined
    // emoji, and 500 letters: 29,017 UTF-16 units. That is more than one part of 20,000 and less
    // than two, so a single press must bring the rest.
    const body = `https://a.test/x ${'שלום עולם 👨‍👩‍👧 '.repeat(1500)}${'а'.repeat(500)}`
    unmount()
    unmount = mount(<MessageList messages={[message('длинное', { body })]} peerJid={peer} peerName="Анна" />)
    expect(row('длинное').textContent).toBe(body.slice(0, 20_000))
    expect(row('длинное').querySelector('a')!.textContent).toBe('https://a.test/x')
    const more = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Показать дальше')!
    send(more, new MouseEvent('click', { bubbles: true }))
    // Equality with the whole body shows that nothing is lost, doubled or put between the two
    // parts where they meet.
    expect(row('длинное').textContent).toBe(body)
  })

  it('is drawn with fewer others where they are long', () => {
    // Mounts a hundred messages with the same body and counts the rows that are really in the
    // document.
    const drawnOf = (body: string) => {
      const many = Array.from({ length: 100 }, (_, n) => message(`${n}`, { ts: n, body }))
      unmount()
      unmount = mount(<MessageList messages={many} peerJid={peer} peerName="Анна" />)
      return document.querySelectorAll('[data-msg-key]').length
    }
    expect(drawnOf('שלום')).toBe(60)
    // Here each body has 5 × 4000 = 20,000 characters, so the number of rows must follow the
    // amount of text, not just the count of messages.
    expect(drawnOf('שלום '.repeat(4000))).toBeLessThan(4)
  })

  it('can go on to the chat that one sees, whoever writes meanwhile', () => {
    const show = (all: readonly ChatMessage[]) => <MessageList messages={all} peerJid={peer} peerName="Анна" />
    let more = () => {}
    function Growing() {
      const [all, setAll] = useState(messages)
      // Assigned again at each render, so the test can call the component's setter from outside.
      more = () => setAll([...messages, message('новое', { ts: 4 })])
      return show(all)
    }
    // Both contacts start with the same time, so neither is ahead by its last message.
    useSession.setState({ contacts: ['boris', 'vera'].map((name) => ({ jid: `${name}@a.test`, name, lastTs: 1 })) })
    unmount()
    unmount = mount(<Growing />)
    send(row('первое'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    const forward = [...document.querySelectorAll('[role="menuitem"]')].find(
      (item) => item.textContent === 'Переслать',
    )!
    send(forward, new MouseEvent('click', { bubbles: true }))
    const offered = menu()
    // Vera's later time would move her to the front if the offered chats were sorted anew, and the
    // new message renders the list again. Both happen while the menu is open; a changed order
    // would put another chat under the pointer.
    act(() => {
      useSession.setState(({ contacts }) => ({
        contacts: contacts.map((contact) => (contact.name === 'vera' ? { ...contact, lastTs: 9 } : contact)),
      }))
      more()
    })
    expect(menu()).toEqual(offered)
  })

  it('offers what can be done with it, and only a copy once it is deleted', () => {
    send(row('первое'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    expect(menu()).toEqual(['Выбрать', 'Ответить', 'Копировать', 'Переслать', 'Реакция', 'Удалить у меня'])
    // The first menu must be gone, or `menu()` would read the items of both.
    press('Escape')
    send(row('удалённое'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    expect(menu()).toEqual(['Копировать'])
    expect(document.querySelector('[title="👍"]')).toBeNull()
  })

  it('doesn’t say that a read text never left, when the server refused to delete it', () => {
    unmount()
    // The deletion is filed under the id of the message it aims at, `код`, and has failed. The
    // message itself has been read, so the two states concern different things and must not be
    // mixed.
    const waiting = { id: 'rt1', change: { kind: 'retract', targetId: 'код' }, phase: 'failed' } as const
    useTextOutbox.setState({ changes: byMessage([['код', waiting]]) })
    // This runs after the `afterEach` hooks, when the list is already unmounted, so the reset
    // renders nothing.
    onTestFinished(() => useTextOutbox.setState({ changes: NO_CHANGES }))
    const own = message('код', { from: me, to: peer, mine: true, receipt: 'displayed' })
    unmount = mount(<MessageList messages={[own]} peerJid={peer} peerName="Анна" />)
    const text = row('код').closest('.msg')!
    expect(text.querySelector('.msg-notices')?.textContent).toContain('Не удалено у собеседника')
    // The failure belongs in the notices, while the stamp goes on saying that the text was read.
    expect(text.querySelector('.msg-stamp')?.innerHTML).toContain('Прочитано')
  })

  it('can go on to another chat', () => {
    send(row('первое'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    const item = [...document.querySelectorAll('[role="menuitem"]')].find(
      ({ textContent }) => textContent === 'Переслать',
    )!
    send(item, new MouseEvent('click', { bubbles: true }))
    expect(menu()).toContain('↪ Борис')
  })

  it('keeps the focus at the message whose only reaction goes by keyboard', () => {
    unmount()
    // Mine is the sole reaction, so a press takes back the last one and its button has no reason
    // to stay. The focus must move to the message, or it would be lost together with the button.
    const liked = message('любимое', { reactions: { '👍': [me] } })
    unmount = mount(<MessageList messages={[liked]} peerJid={peer} peerName="Анна" />)
    const reaction = document.querySelector<HTMLElement>('.reaction')!
    reaction.focus()
    // A click without `detail` has 0 there, as a button pressed by Enter or Space gives. That is
    // what makes this a keyboard press and not a mouse click.
    send(reaction, new MouseEvent('click', { bubbles: true }))
    expect(document.activeElement).toBe(document.querySelector('[data-msg-id="любимое"]'))
  })

  it('opens the quick reactions by a press; two quick ones answer with the mouse', () => {
    click('первое')
    expect(quickPicker()).not.toBeNull()
    click('первое')
    // Browsers send `dblclick` after the second click. The first click has opened the quick
    // reactions, and the double click has to leave them closed.
    const doubleClick = () => send(row('первое'), new MouseEvent('dblclick', { bubbles: true }))
    doubleClick()
    expect(quickPicker()).toBeNull()
    // A third click within the waiting time means that a paragraph is being marked, so the pending
    // answer is dropped: after 300 ms there is still no reply.
    send(row('первое'), new MouseEvent('click', { bubbles: true, detail: 3 })) // he marks the text
    act(() => void vi.advanceTimersByTime(300))
    expect(replyDraftStore.getState().reply).toBeNull()
    // The same double click with no third one behind it becomes an answer once the 300 ms have
    // passed.
    doubleClick()
    act(() => void vi.advanceTimersByTime(300))
    expect(replyDraftStore.getState().reply?.id).toBe('первое')
    // An attempt to react would have left a toast about the missing connection, as it does in the
    // test of taps below.
    expect(toastRoot().textContent).toBe('')
  })

  it('opens the quick reactions by a tap, and reacts by two quick ones', async () => {
    // The order a touch screen produces: the finger goes down, leaves, and then the browser sends
    // a click for it.
    const tap = (id: string) => {
      touch('touchstart', 100, 100)
      touch('touchend', 0, 0)
      click(id)
    }
    tap('первое')
    expect(quickPicker()).not.toBeNull()
    // Taps 300 ms apart are separate, so the second one closes what the first opened. The third
    // follows after 299 ms and makes a pair with the second, which reacts.
    vi.advanceTimersByTime(300)
    tap('первое')
    expect(quickPicker()).toBeNull()
    vi.advanceTimersByTime(299)
    tap('первое')
    // Touch screens can send `dblclick` too. After taps it must not start an answer, as it would
    // with the mouse.
    send(row('первое'), new MouseEvent('dblclick', { bubbles: true }))
    expect(replyDraftStore.getState().reply).toBeNull()
    // Lets pending promises settle, since the failure to send is reported asynchronously.
    await act(() => vi.advanceTimersByTimeAsync(0))
    expect(quickPicker()).toBeNull()
    expect(toastRoot().textContent).toContain('Нет соединения с сервером') // it tried to send one
    // A deleted message can't be reacted to, so a press on it opens nothing.
    click('удалённое')
    expect(quickPicker()).toBeNull()
  })

  it.each([
    [80, 30, 'первое'],
    [80, 50, undefined],
    [70, 0, undefined],
    [-90, 0, undefined],
  ])('swiped by %i and %i px is answered: %s', (x, y, id) => {
    // The finger starts at (100, 100), so the row 80, 30 ends at (180, 130) and is answered. With
    // 50 px down the move is too steep, 70 px to the right is too short, and a move to the left
    // doesn't count at all.
    touch('touchstart', 100, 100)
    touch('touchmove', 100 + x, 100 + y)
    touch('touchend', 0, 0)
    expect(replyDraftStore.getState().reply?.id).toBe(id)
  })

  it('opens its menu by a long press, whose end is no tap', () => {
    touch('touchstart', 100, 100)
    // A finger never rests quite still: 6 px each way must not cancel the long press.
    touch('touchmove', 106, 106)
    act(() => void vi.advanceTimersByTime(450))
    expect(menu()).toContain('Ответить')
    touch('touchend', 0, 0)
    // The browser may send a click after the finger leaves. The long press has used up this touch,
    // so the click must not open the quick reactions.
    click('первое')
    expect(quickPicker()).toBeNull()
  })

  it('takes a moving finger for scrolling', () => {
    touch('touchstart', 100, 100)
    // 11 px down is already a scroll, so no menu comes although the finger stays for the same 450
    // ms.
    touch('touchmove', 100, 111)
    act(() => void vi.advanceTimersByTime(450))
    expect(menu()).toEqual([])
  })
})

it('takes no id of a sender for something of its own', () => {
  unmount()
  // These ids are also names found on every plain object. If ids were looked up as keys of such an
  // object, a message nobody has dealt with would seem to be known there. `omemoError` also sends
  // them through the handling of texts that couldn't be decrypted.
  const odd = ['__proto__', 'constructor'].map((id, ts) => message(id, { ts, omemoError: true }))
  unmount = mount(<MessageList messages={odd} peerJid={peer} peerName="Анна" />)
  expect(document.querySelectorAll('[data-msg-id]')).toHaveLength(2)
})

/** The answer brings one more message. */
function openGrowingChat(searchQuery = '') {
  unmount()
  // `add` is replaced at each render and closes over the array of that render. Each write
  // therefore needs an `act` of its own: two in one batch would both start from the same array,
  // and the first would be lost.
  let add = (_message: ChatMessage) => {}
  function Chat() {
    const [all, setAll] = useState(messages)
    add = (newest) => setAll([...all, newest])
    return <MessageList messages={all} peerJid={peer} peerName="Анна" searchQuery={searchQuery} />
  }
  unmount = mount(<Chat />)
  return (id: string, fields?: Partial<ChatMessage>) => act(() => add(message(id, { ts: 9, ...fields })))
}

it('stays where the user has just scrolled to, though a message comes before the browser tells of that', () => {
  const write = openGrowingChat()
  const area = document.querySelector('[role="log"]')!
  // The sizes make the content taller than the view. An assigned `scrollTop` isn't clamped to 1500
  // here, so being at the end reads as 2000, the full height.
  Object.defineProperties(area, { scrollHeight: { value: 2000 }, clientHeight: { value: 500 } })
  write('у края')
  expect(area.scrollTop).toBe(2000)
  // Set without a scroll event, as when a message arrives before the browser has reported the
  // move. The list has to notice the new position itself.
  area.scrollTop = 900
  write('внизу')
  // An own photo is added when its upload ends, perhaps long after the user scrolled away, so it
  // doesn't pull the view down. An own text, written just now, does.
  write('фото, чья загрузка кончилась', { mine: true, mediaKind: 'image' })
  expect(area.scrollTop).toBe(900)
  write('своё', { mine: true })
  expect(area.scrollTop).toBe(2000)
})

/** Each row is 40 px high, and the view 100. */
function layOut(area: Element) {
  // Asked anew each time, so that the geometry follows rows that are added later.
  const rows = () => [...area.querySelectorAll('[data-msg-key]')]
  let top = 0
  Object.defineProperties(area, {
    clientHeight: { value: 100 },
    scrollHeight: { get: () => rows().length * 40 },
    scrollTop: {
      get: () => top,
      set: (wanted: number) => {
        // Clamped at the end as a browser does: four rows are 160 px high, so the highest position
        // is 60.
        top = Math.min(wanted, area.scrollHeight - 100)
      },
    },
  })
  // Gives every element a box computed from the rows. Something inside a row gets that row's box,
  // and a container gets one from its first row down over all it holds. With four rows and `top`
  // at 60, the last row has 3 × 40 − 60 = 60 as its upper edge and ends at 100.
  const boxes = vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    const within = rows().filter((each) => this.contains(each))
    if (this === area) return new DOMRect(0, 0, 100, 100)
    const first = within[0] ?? this.closest('[data-msg-key]')!
    return new DOMRect(0, rows().indexOf(first) * 40 - top, 100, Math.max(1, within.length) * 40)
  })
  onTestFinished(() => boxes.mockRestore())
}

it('takes a press for the text that lay under the hand, whatever has just moved it', () => {
  const write = openGrowingChat()
  const area = document.querySelector('[role="log"]')!
  layOut(area)
  const at = (clientY: number) => ({ bubbles: true, cancelable: true, isPrimary: true, button: 2, clientY })
  /** Answers by the menu what lies there. */
  const answer = (id: string, y = 90) => {
    // The press comes first, as from a real mouse: it tells the list where the hand is before the
    // menu is asked for.
    send(row(id), new PointerEvent('pointerdown', at(y)))
    send(row(id), new MouseEvent('contextmenu', at(y)))
    const item = [...document.querySelectorAll('[role="menuitem"]')].find((each) => each.textContent === 'Ответить')!
    send(item, new MouseEvent('click', { bubbles: true }))
    return replyDraftStore.getState().reply?.id
  }
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
  // Four rows now, scrolled to 60, so `раз` lies from 60 to 100 and under the height of 90. A
  // second later it counts as settled there.
  write('раз')
  wait(1000)
  // Moves `раз` up to 20–60 and puts `два` in its place. A press 100 ms later hits the row `два`,
  // but the hand was aiming at `раз`; 500 ms after the move the row is taken as it stands.
  write('два', { ts: 10 })
  wait(100)
  expect(answer('два')).toBe('раз')
  wait(400)
  expect(answer('два')).toBe('два')

  // The answer to a double click moves the texts, too, while the hand rests.
  send(row('два'), new MouseEvent('dblclick', { bubbles: true, detail: 2 }))
  write('три', { ts: 11 })
  wait(1000)
  // Both presses hit the row `три`, which lies from 60 to 100. At 80 it is the one answered, while
  // at 90, where `два` was pressed before, the answer still goes to `два`.
  expect(answer('три', 80)).toBe('три')
  expect(answer('три')).toBe('два')
  // This move is the user's own and is reported by an event, so although just 50 ms have passed,
  // the row that is pressed is the one that is answered.
  area.scrollTop -= 40
  area.dispatchEvent(new Event('scroll'))
  wait(50)
  expect(answer('раз')).toBe('раз')
})

it('gives no other text the smiley that a new one has moved from under the finger', () => {
  const write = openGrowingChat()
  layOut(document.querySelector('[role="log"]')!)
  // Hides the imported `press` within this test. It returns the id of the row where the quick
  // reactions stand, or undefined if they are closed.
  const press = (id: string) => {
    send(row(id), new PointerEvent('pointerdown', { bubbles: true, isPrimary: true, clientX: 50, clientY: 90 }))
    send(row(id), new MouseEvent('click', { bubbles: true, detail: 1 }))
    return quickPicker()?.closest('[data-msg-id]')?.getAttribute('data-msg-id')
  }
  write('новость')
  act(() => void vi.advanceTimersByTime(1000))
  expect(press('новость')).toBe('новость')
  act(() => void vi.advanceTimersByTime(1000))
  write('плохая', { ts: 10 })
  // `плохая` has just taken the place under the finger, so the press must not open the reactions
  // there: they stay with `новость`. A second later the same press counts for the row it hits.
  expect(press('плохая')).toBe('новость')
  act(() => void vi.advanceTimersByTime(1000))
  expect(press('плохая')).toBe('плохая')
})

it('stays with what is searched for until the user writes, or sends a photo', () => {
  const write = openGrowingChat('долг')
  const area = document.querySelector('[role="log"]')!
  let scrollHeight = 2000
  Object.defineProperties(area, { scrollHeight: { get: () => scrollHeight }, clientHeight: { value: 500 } })
  // Nothing scrolls for somebody else's message while a search is on; an own text ends that and
  // goes to the end.
  write('чужое')
  expect(area.scrollTop).toBe(0)
  write('своё', { mine: true })
  expect(area.scrollTop).toBe(2000)
  area.scrollTop = 0
  // The request stands for the moment of sending the photo, before its message exists. That is why
  // the photo is followed to the new end of 3000, unlike an own photo that arrives without a
  // request.
  act(requestScrollToBottom)
  scrollHeight = 3000
  write('фото', { mine: true, mediaKind: 'image' })
  expect(area.scrollTop).toBe(3000)
})

it('draws no more than some hundred of the texts that come all day, and none goes that is in use', () => {
  const write = openGrowingChat()
  const area = document.querySelector('[role="log"]')!
  Object.defineProperties(area, { scrollHeight: { value: 9000 }, clientHeight: { value: 500 } })
  const rows = () => area.querySelectorAll('[data-msg-id]').length
  const chatter = (count: number) => {
    for (let n = 0; n < count; n++) write(`${n} из ${count}`, { ts: ++time })
    // Gives the list time to take away old rows, which doesn't happen at once on each message.
    act(() => void vi.advanceTimersByTime(50))
  }
  let time = 9
  const first = area.querySelector<HTMLElement>('[data-msg-id]')!
  // A row that holds the focus is in use. As it is the first one, nothing below it may go either:
  // 3 + 320 = 323 rows stay.
  first.focus()
  chatter(320)
  expect(rows()).toBe(323)
  first.blur()
  // With the focus gone, one more message is enough to cut 324 rows down to 200. The newest must
  // be among them.
  chatter(1)
  expect(rows()).toBe(200)
  expect(area.querySelector('[data-msg-id="0 из 1"]')).not.toBeNull()
})

it('stays at the end when a picture there shrinks and grows before the browser tells of the scroll', () => {
  const write = openGrowingChat()
  const area = document.querySelector('[role="log"]')!
  let height = 2000
  Object.defineProperties(area, { scrollHeight: { get: () => height }, clientHeight: { value: 0 } })
  write('фото')
  // The picture shrinks by 7, so the browser moves the view to 1993, and then the content grows to
  // 2121. The view now lies 128 px short of the end without the user having scrolled, so the next
  // text must still bring it there.
  area.scrollTop -= 7
  height += 121
  write('текст')
  expect(area.scrollTop).toBe(2121)
})

it('moves the line above the unread up when the archive brings the rest of them', () => {
  unmount()
  // Three messages are unread, but just one of them is loaded at first. The line stands above the
  // oldest unread one known so far and has to move as the others come.
  rememberUnreadAnchor(peer, 3)
  const archived = (id: string, fields: Partial<ChatMessage>) => message(id, { ...fields, fromArchive: true })
  let prepend = (_older: ChatMessage[]) => {}
  function Chat() {
    const [all, setAll] = useState([archived('четыре', { ts: 4 })])
    prepend = (older) => setAll([...older, ...all])
    return <MessageList messages={all} peerJid={peer} peerName="Анна" />
  }
  unmount = mount(<Chat />)
  // Takes the message directly behind the line, so it is also undefined when there is no line.
  const firstBelow = () => document.querySelector<HTMLElement>('.msgs-unread + .msg')?.dataset.msgId
  expect(firstBelow()).toBe('четыре')
  act(() => prepend([archived('три', { ts: 3 })]))
  expect(firstBelow()).toBe('три')
  // The own message doesn't count as unread. Counted from below, the three are `четыре`, `три` and
  // `два`, so the line goes above `два`, and `прочитано` stays over it.
  act(() =>
    prepend([
      archived('прочитано', { ts: 0 }),
      archived('два', { ts: 1 }),
      archived(makeId('m'), { ts: 2, mine: true }),
    ]),
  )
  expect(firstBelow()).toBe('два')
})

it('asks the archive for more when the first page fills no view, which nobody could scroll then', () => {
  // A promise that never settles keeps the request under way, so `mamLoading` stays true for the
  // check.
  const answer = new Promise(() => {})
  setXmpp({ on: () => {}, removeListener: () => {}, iqCaller: { request: () => answer } } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  const { setMamMeta } = useSession.getState()
  act(() => setMamMeta(peer, { mamLoaded: false, mamComplete: false }))
  expect(useSession.getState().mamLoading[peer]).toBeFalsy()
  // Nothing has scrolled here: the page being loaded while the archive isn't complete is what
  // makes the list ask again.
  act(() => setMamMeta(peer, { mamLoaded: true }))
  expect(useSession.getState().mamLoading[peer]).toBe(true)
})

it('asks for more also when its page came above texts that were there before', () => {
  const answer = new Promise(() => {})
  setXmpp({ on: () => {}, removeListener: () => {}, iqCaller: { request: () => answer } } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  unmount()
  let prepend = () => {}
  function Chat() {
    // Starts with `второе` alone. The two older messages then come in the same `act` as the loaded
    // mark, so the list sees the page and its mark in one render.
    const [all, setAll] = useState(messages.slice(2))
    prepend = () => setAll(messages)
    return <MessageList messages={all} peerJid={peer} peerName="Анна" />
  }
  unmount = mount(<Chat />)
  act(() => {
    useSession.getState().setMamMeta(peer, { mamLoaded: true, mamComplete: false })
    prepend()
  })
  act(() => void vi.advanceTimersByTime(100))
  expect(useSession.getState().mamLoading[peer]).toBe(true)
})

it.each([
  ['six calls', 'the text below them', 6, true],
  ['a call', 'the texts below it, which fill the view', 1, false],
])('where the page brought, of %s, only %s: asks for what lies between calls in view', (_, __, calls, asks) => {
  const answer = new Promise(() => {})
  setXmpp({ on: () => {}, removeListener: () => {}, iqCaller: { request: () => answer } } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  // `false` spreads to nothing, so messages from `calls` on are ordinary texts.
  const all = Array.from({ length: 7 }, (_, ts) => message(`${ts}`, { ts, ...(ts < calls && { callEvent: 'missed' }) }))
  unmount()
  const { setMamMeta } = useSession.getState()
  setMamMeta(peer, { mamLoaded: false, mamComplete: false })
  unmount = mount(<MessageList messages={all} peerJid={peer} peerName="Анна" />)
  const area = document.querySelector('[role="log"]')!
  layOut(area)
  // Seven rows are 280 px high, so 1000 is clamped to 180 and the last two and a half rows are in
  // view. With six calls, two of them are among these, and more is asked for; with one call, it
  // lies far above and nothing is.
  area.scrollTop = 1000
  act(() => setMamMeta(peer, { mamLoaded: true }))
  act(() => void vi.advanceTimersByTime(100))
  expect(Boolean(useSession.getState().mamLoading[peer])).toBe(asks)
})

it('is walked by the arrows, and Enter opens the menu of a message', () => {
  document.querySelector<HTMLElement>('[role="log"]')!.focus()
  // From the log itself the first step goes to the last message: `второе`, `удалённое`, `первое`,
  // and back down to `удалённое`.
  for (const key of ['ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowDown']) press(key)
  expect(document.activeElement?.getAttribute('data-msg-id')).toBe('удалённое')
  press('Enter')
  expect(menu()).toEqual(['Копировать'])
})

it('a back step closes what lies on top before it ends the selection', async () => {
  send(row('первое'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  // The first item of the menu has the focus as it opens, so Enter starts the selection with
  // `первое`, and the click then adds the second message.
  press('Enter') // "Выбрать"
  click('второе')
  expect(document.querySelector('[role="toolbar"]')?.textContent).toContain('Выбрано 2')
  send(row('второе'), new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  // One step closes one thing: the menu goes and the selection stays until the next step.
  await act(() => handleBackNavigation())
  expect(menu()).toEqual([])
  expect(document.querySelector('[role="toolbar"]')).not.toBeNull()
  await act(() => handleBackNavigation())
  expect(document.querySelector('[role="toolbar"]')).toBeNull()
})

it('has Tab find who read a text only from that text on', () => {
  const room = 'club@groups.a.test'
  unmount()
  useSession.setState({ contacts: [{ jid: room, name: 'Клуб', kind: 'group', mamLoaded: true }] })
  const read = [1, 2].map((ts) => message(`${ts}`, { from: room, to: room, mucNick: 'anna', readBy: ['eva'], ts }))
  unmount = mount(<MessageList messages={read} peerJid={room} peerName="Клуб" />)
  const rows = [...document.querySelectorAll<HTMLElement>('.msg')]
  const stops = () => [...document.querySelectorAll<HTMLElement>('.msg-readers-button')].map(({ tabIndex }) => tabIndex)
  expect(stops()).toEqual([-1, -1])
  rows[0]!.focus()
  press('Tab')
  expect(stops()).toEqual([0, -1])
  // Moving the focus closes the stop in the first row. The second row's button isn't a stop yet
  // either, since Tab hasn't been pressed there.
  rows[1]!.focus()
  expect(stops()).toEqual([-1, -1])
})

it('names a group message after who wrote it, not after who has his nick now', () => {
  const room = 'club@groups.a.test'
  unmount()
  useChatPrefs.setState({ byJid: { [peer]: { nickname: 'Сестра' } } })
  onTestFinished(() => useChatPrefs.setState({ byJid: {} }))
  // The nick `anna` belongs to Anna at present, though Eva wrote the first message under it. The
  // nickname "Сестра" is set for Anna's address, so it may appear on the second message alone.
  useSession.setState({
    contacts: [{ jid: room, name: 'Клуб', kind: 'group', mamLoaded: true, mucOccupantJids: { anna: peer } }],
  })
  const by = (author: string, ts: number) =>
    message(author, { from: room, to: room, mucNick: 'anna', authenticatedSender: author, ts })
  unmount = mount(<MessageList messages={[by('eva@a.test', 1), by(peer, 1e9)]} peerJid={room} peerName="Клуб" />)
  expect([...document.querySelectorAll('.msg-author .nick')].map((name) => name.textContent)).toEqual([
    'anna',
    'Сестра',
  ])
})

it('tells whose the text is when somebody who may read in the group speaks under another name', () => {
  const room = 'club@groups.a.test'
  unmount()
  useSession.setState({ contacts: [{ jid: room, name: 'Клуб', kind: 'group', mamLoaded: true }] })
  // Both people may read in the group. The list is kept per account and room outside the session
  // store, so the test empties it again itself.
  saveRoomRecipients(me, room, [peer, 'eva@a.test'])
  onTestFinished(() => saveRoomRecipients(me, room, []))
  const by = (author: string, mucNick: string, ts: number) =>
    message(`${ts}`, { from: room, to: room, mucNick, authenticatedSender: author, ts })
  const said = [by(peer, 'Anna', 1), by(peer, 'anna 2', 2), by('eva@a.test', 'anna', 3), by('eva@a.test', 'anna 2', 4)]
  unmount = mount(<MessageList messages={said} peerJid={room} peerName="Клуб" />)
  // Anna's nicks stand alone. Eva speaks under nicks that look like Anna's, so her address follows
  // them; `textContent` runs the two together.
  expect([...document.querySelectorAll('.msg-author')].map((author) => author.textContent)).toEqual([
    'Anna',
    'anna 2',
    'annaeva@a.test',
    'anna 2eva@a.test',
  ])
  // The label read aloud starts with the author up to the colon, and there the address is given
  // for every row, whatever the nick.
  const spoken = [...document.querySelectorAll('.msg')].map((row) => row.getAttribute('aria-label')?.split(':')[0])
  expect(spoken).toEqual(['anna@a.test', 'anna@a.test', 'eva@a.test', 'eva@a.test'])
})

it('shows a nick as a name, however much its owner put into it', () => {
  const room = 'club@groups.a.test'
  unmount()
  useSession.setState({ contacts: [{ jid: room, name: 'Клуб', kind: 'group', mamLoaded: true }] })
  const by = (mucNick: string, ts: number) => message(`${ts}`, { from: room, to: room, mucNick, ts })
  // Two ways to make a name huge: many wide characters, and a single letter with a tower of 480
  // combining marks.
  const said = [by('👻'.repeat(250), 1), by(`я${'\u0300'.repeat(480)}`, 2)]
  unmount = mount(<MessageList messages={said} peerJid={room} peerName="Клуб" />)
  // The first is cut after 60 whole emoji, which are 120 UTF-16 units, and gets an ellipsis. The
  // second is still one letter, so it gets none and keeps 20 of its marks.
  expect([...document.querySelectorAll('.msg-author')].map((author) => author.textContent)).toEqual([
    `${'👻'.repeat(60)}…`,
    `я${'\u0300'.repeat(20)}`,
  ])
})
