import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { cancelVoice, lockVoice, runningVoice, stopAndSendVoice } from '@/chat/composer/voiceMessage'
import { hapticLight, hapticMedium } from '@/core/mobile/haptics'

const LONG_PRESS_MS = 300
/** Up locks, left cancels. */
const SLIDE_PX = 70

interface Press {
  x: number
  y: number
  pointer: number
  button: HTMLElement
}

/** Hold to speak: the gestures of the recording buttons. `onHold` begins what the button records. */
export function useRecordPress(onHold: () => void) {
  const press = useRef<Press>(undefined)
  const held = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [drift, setDrift] = useState({ x: 0, y: 0 })
  useEffect(() => () => clearTimeout(timer.current), [])

  function letGo(): void {
    clearTimeout(timer.current)
    press.current = undefined
    setDrift({ x: 0, y: 0 })
  }

  function beginRecordPress({
    currentTarget,
    pointerType,
    button,
    pointerId,
    clientX,
    clientY,
  }: PointerEvent<HTMLElement>) {
    if (pointerType === 'mouse' && button !== 0) return
    held.current = false
    letGo()
    press.current = { x: clientX, y: clientY, pointer: pointerId, button: currentTarget }
    currentTarget.setPointerCapture(pointerId)
    timer.current = setTimeout(() => {
      held.current = true
      hapticMedium()
      onHold()
    }, LONG_PRESS_MS)
  }

  function moveRecordPress({ pointerId, clientX, clientY }: PointerEvent): void {
    const started = press.current
    const recording = runningVoice()
    if (!started || started.pointer !== pointerId || !recording || recording.locked) return
    const moved = { x: clientX - started.x, y: clientY - started.y }
    if (moved.y <= -SLIDE_PX) {
      lockVoice()
      hapticLight()
      if (started.button.hasPointerCapture(pointerId)) started.button.releasePointerCapture(pointerId)
      letGo()
    } else if (moved.x <= -SLIDE_PX) {
      letGo()
      cancelVoice()
    } else setDrift(moved)
  }

  function endRecordPress(): void {
    letGo()
    const recording = runningVoice()
    if (held.current && recording && !recording.locked) void stopAndSendVoice()
  }

  return {
    /** How far the finger slid from where it began. */
    drift,
    /** Whether the click that follows a release belongs to a long press; asked once. */
    wasHeld() {
      const was = held.current
      held.current = false
      return was
    },
    handlers: {
      onPointerDown: beginRecordPress,
      onPointerMove: moveRecordPress,
      onPointerUp: endRecordPress,
      onPointerCancel: endRecordPress,
    },
  }
}
