import { type MouseEvent, type PointerEvent, type SyntheticEvent, type TouchEvent, useEffect, useRef } from 'react'
import { UNSEEN_MS } from '@/chat/list/useMeantRow'
import type { Point } from '@/chat/messages/rowContract'
import { VIEWS_KEPT_MS } from '@/chat/messages/viewAnchor'
import { hapticLight } from '@/core/mobile/haptics'
import { isEditingField } from '@/core/mobile/keyboard'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'

const LONG_PRESS_MS = 450
const LONG_PRESS_SLIP_PX = 10
const SWIPE_PX = 70
const SWIPE_SLOPE = 1.8
const DOUBLE_TAP_MS = 300
/** Whoever clicks a third time marks the whole text. */
const THIRD_CLICK_MS = 300
/** A hand rests, give or take so much, while the answer that it began pushes the texts up. */
const RESTS_PX = 8
/** Presses on these mean the thing itself and not the message. */
const OWN_PRESS = 'a, button, img, video, audio, input, textarea, [role="button"]'
/** These act at once, and often for others too. A photo only opens, and smileys count each time. */
const ACTS = 'a, button:not(.msg-image, .reaction, .quick-reactions *), [role="button"]'
/** A finger that moves sideways on these winds a recording. */
const OWN_SWIPE = 'input, video[controls]'

/** Open above one text. */
const SMILEYS = '.quick-reactions [role="group"]'

const isBetween = (part: Element, x: number) => {
  const { left, right } = part.getBoundingClientRect()
  return x >= left && x <= right
}

const isInside = ({ target }: SyntheticEvent, selector: string) =>
  target instanceof Element ? target.closest(selector) : null

interface Seen {
  row: HTMLElement
  message: ChatMessage
}

/** What a hand was on its way to, and when it saw that there. */
interface Aim extends Seen, Point {
  seenAt: number
}

interface GestureTargets {
  selecting: boolean
  /** The text that lay at this height of the window then, if something other than the user's hand may have moved it. */
  textSeen: (y: number, then: number) => Seen | undefined
  /** Whether this part of a text lay at this height then; nothing where only his hand has moved the texts since. */
  layThere: (part: Element, y: number, then: number) => boolean | undefined
  openMenu: (message: ChatMessage, at: Point) => void
  reply: (message: ChatMessage) => void
  toggleSelected: (message: ChatMessage) => void
  doubleTap: (message: ChatMessage) => void
  tap: (message: ChatMessage) => void
}

/** Lets the bubble follow the finger, less and less willingly. */
function showSwipe(row: HTMLElement, distance: number): void {
  row.classList.toggle('msg-swiped', distance > 0)
  row.style.setProperty('--swipe', `${distance > 0 ? (SWIPE_PX * distance) / (distance + SWIPE_PX) : 0}px`)
}

const touchPoint = ({ touches }: TouchEvent): Point | undefined =>
  touches[0] && { x: touches[0].clientX, y: touches[0].clientY }

/** What presses, swipes and taps on a message do. Messages of the Signal mode take none. */
export function useMessageGestures(targets: GestureTargets) {
  const press = useRef<{ timer?: ReturnType<typeof setTimeout>; start?: Point; fired: boolean }>({ fired: false })
  const swipeStart = useRef<Point>(undefined)
  const lastTap = useRef<{ key: string; at: number }>(undefined)
  /** Two quick presses react with a finger, and answer with the mouse. */
  const finger = useRef({ touched: false, clicked: false, typing: false })

  const answering = useRef<ReturnType<typeof setTimeout>>(undefined)
  const aim = useRef<Aim>(undefined)
  /** What has just slid under the press, or the text whose smileys would open in place of those that he aimed at. */
  const unmeant = useRef<Element>(undefined)
  const answered = useRef<Aim>(undefined)

  const stopPress = () => clearTimeout(press.current.timer)
  useEffect(
    () => () => {
      stopPress()
      clearTimeout(answering.current)
    },
    [],
  )

  /** What a press is about. A key means what it meets. */
  const meant = ({ detail, button }: MouseEvent, met: ChatMessage): ChatMessage =>
    detail > 0 || button === 2 || press.current.start ? (aim.current?.message ?? met) : met

  /** Nothing of the touch counts from now on. */
  const endTouch = ({ currentTarget }: TouchEvent<HTMLElement>) => {
    showSwipe(aim.current?.row ?? currentTarget, 0)
    stopPress()
    press.current.start = undefined
    swipeStart.current = undefined
  }

  return {
    /** The texts may have moved just before, or move under the press. */
    onPointerDown(event: PointerEvent<HTMLElement>, met: ChatMessage) {
      const { isPrimary, timeStamp, clientX: x, clientY: y, currentTarget: row } = event
      const last = answered.current
      const rests = last && timeStamp - last.seenAt < VIEWS_KEPT_MS && Math.hypot(x - last.x, y - last.y) < RESTS_PX
      const seenAt = rests ? last.seenAt : timeStamp - UNSEEN_MS
      if (!isPrimary) return
      aim.current = { row, message: met, ...targets.textSeen(y, seenAt), x, y, seenAt }
      const control = isInside(event, ACTS)
      const hasCome = control && targets.layThere(control, y, seenAt) === false
      const smileys = isInside(event, SMILEYS) ? null : document.querySelector(SMILEYS)
      const hasMissed = smileys && isBetween(smileys, x) && targets.layThere(smileys, y, seenAt)
      unmeant.current = hasMissed ? row : hasCome ? control : undefined
    },

    /** Before anything in the row hears of it. */
    onClickCapture: (event: MouseEvent) => {
      if (event.detail === 0 || !unmeant.current?.contains(event.target as Element)) return
      event.preventDefault()
      event.stopPropagation()
    },

    onContextMenu(event: MouseEvent, met: ChatMessage) {
      const message = meant(event, met)
      event.preventDefault()
      // Android reports a long press this way too, right after our own timer and with the finger still down.
      if ((press.current.fired && press.current.start) || isSignalModeMessage(message)) return
      stopPress()
      targets.openMenu(message, { x: event.clientX, y: event.clientY })
    },

    onTouchStart(event: TouchEvent<HTMLElement>, met: ChatMessage) {
      const message = aim.current?.message ?? met
      const start = touchPoint(event)
      if (event.touches.length > 1) return endTouch(event) // two of them enlarge the page
      finger.current.touched = true
      finger.current.typing = isEditingField()
      stopPress()
      press.current.fired = false
      if (!start || isSignalModeMessage(message)) return
      if (!message.retracted && !isInside(event, OWN_SWIPE)) swipeStart.current = start
      press.current.start = start
      press.current.timer = setTimeout(() => {
        press.current.fired = true
        getSelection()?.removeAllRanges()
        hapticLight()
        targets.openMenu(message, start)
      }, LONG_PRESS_MS)
    },

    onTouchMove(event: TouchEvent<HTMLElement>, met: ChatMessage) {
      const { row, message } = aim.current ?? { row: event.currentTarget, message: met }
      const now = touchPoint(event)
      const { start, fired } = press.current
      if (!now) return
      if (start && Math.hypot(now.x - start.x, now.y - start.y) > LONG_PRESS_SLIP_PX) stopPress()
      const from = swipeStart.current
      if (!from || fired) return
      const right = now.x - from.x
      const isLevel = right > SWIPE_SLOPE * Math.abs(now.y - from.y)
      showSwipe(row, isLevel ? right : 0)
      if (right <= SWIPE_PX || !isLevel) return
      swipeStart.current = undefined
      showSwipe(row, 0)
      hapticLight()
      targets.reply(message)
    },

    onTouchEnd: endTouch,

    onDoubleClick(event: MouseEvent, met: ChatMessage) {
      const message = meant(event, met)
      if (finger.current.clicked) return
      // Two quick presses on a player's button are two presses on that button.
      if (message.retracted || targets.selecting || isSignalModeMessage(message) || isInside(event, OWN_PRESS)) return
      answering.current = setTimeout(() => targets.reply(message), THIRD_CLICK_MS)
      answered.current = aim.current
    },

    onClick(event: MouseEvent, met: ChatMessage) {
      const message = meant(event, met)
      if (event.detail > 2) clearTimeout(answering.current)
      const { touched: byFinger, typing } = finger.current
      finger.current = { touched: false, clicked: byFinger, typing: false }
      if (press.current.fired) {
        press.current.fired = false
        event.stopPropagation()
        return
      }
      if (isSignalModeMessage(message)) return
      if (targets.selecting) {
        event.stopPropagation()
        targets.toggleSelected(message)
        return
      }
      // The word that a double click selects is no reason to ignore the click.
      if (message.retracted || (event.detail < 2 && getSelection()?.toString())) return
      if (isInside(event, OWN_PRESS)) return
      event.stopPropagation()
      if (byFinger && typing) return // it puts the keyboard away: smileys would come up where the texts slide to
      // The second press of two closes what the first one opened.
      if (!byFinger) return event.detail < 3 ? targets.tap(message) : undefined
      const key = messageIdentity(message)
      const now = event.timeStamp // of the press itself: a busy page gets to it late
      if (lastTap.current?.key === key && now - lastTap.current.at < DOUBLE_TAP_MS) {
        lastTap.current = undefined
        hapticLight()
        targets.doubleTap(message)
      } else {
        lastTap.current = { key, at: now }
        targets.tap(message)
      }
    },
  }
}
