import { type MouseEvent, type SyntheticEvent, type TouchEvent, useEffect, useRef } from 'react'
import type { Point } from '@/chat/messages/rowContract'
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
/** A hand rests so long, give or take so much, while the answer that it began pushes the texts up. */
const RESTS_MS = 3000
const RESTS_PX = 8
/** Presses on these mean the thing itself and not the message. */
const OWN_PRESS = 'a, button, img, video, audio, input, textarea, [role="button"]'
/** A finger that moves sideways on these winds a recording. */
const OWN_SWIPE = 'input, video[controls]'

const isInside = ({ target }: SyntheticEvent, selector: string) => target instanceof Element && target.closest(selector)

interface GestureTargets {
  selecting: boolean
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
  const answered = useRef<{ message: ChatMessage; at: number; x: number; y: number }>(undefined)

  const stopPress = () => clearTimeout(press.current.timer)
  useEffect(
    () => () => {
      stopPress()
      clearTimeout(answering.current)
    },
    [],
  )

  /** What lay under the mouse when it last moved. */
  const meant = ({ timeStamp, clientX, clientY }: MouseEvent, met: ChatMessage): ChatMessage => {
    const { message, at, x, y } = answered.current ?? { message: met, at: 0, x: 0, y: 0 }
    return timeStamp - at < RESTS_MS && Math.hypot(clientX - x, clientY - y) < RESTS_PX ? message : met
  }

  /** Nothing of the touch counts from now on. */
  const endTouch = ({ currentTarget }: TouchEvent<HTMLElement>) => {
    showSwipe(currentTarget, 0)
    stopPress()
    press.current.start = undefined
    swipeStart.current = undefined
  }

  return {
    onContextMenu(event: MouseEvent, message: ChatMessage) {
      event.preventDefault()
      // Android reports a long press this way too, right after our own timer and with the finger still down.
      if ((press.current.fired && press.current.start) || isSignalModeMessage(message)) return
      stopPress()
      targets.openMenu(meant(event, message), { x: event.clientX, y: event.clientY })
    },

    onTouchStart(event: TouchEvent<HTMLElement>, message: ChatMessage) {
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

    onTouchMove(event: TouchEvent<HTMLElement>, message: ChatMessage) {
      const now = touchPoint(event)
      const { start, fired } = press.current
      if (!now) return
      if (start && Math.hypot(now.x - start.x, now.y - start.y) > LONG_PRESS_SLIP_PX) stopPress()
      const from = swipeStart.current
      if (!from || fired) return
      const right = now.x - from.x
      const isLevel = right > SWIPE_SLOPE * Math.abs(now.y - from.y)
      showSwipe(event.currentTarget, isLevel ? right : 0)
      if (right <= SWIPE_PX || !isLevel) return
      swipeStart.current = undefined
      showSwipe(event.currentTarget, 0)
      hapticLight()
      targets.reply(message)
    },

    onTouchEnd: endTouch,

    onDoubleClick(event: MouseEvent, message: ChatMessage) {
      if (finger.current.clicked) return
      // Two quick presses on a player's button are two presses on that button.
      if (message.retracted || targets.selecting || isSignalModeMessage(message) || isInside(event, OWN_PRESS)) return
      answering.current = setTimeout(() => targets.reply(message), THIRD_CLICK_MS)
      answered.current = { message, at: event.timeStamp, x: event.clientX, y: event.clientY }
    },

    onClick(event: MouseEvent, message: ChatMessage) {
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
