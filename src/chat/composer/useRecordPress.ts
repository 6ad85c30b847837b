import { useEffect, useRef, useState } from 'react'
import {
  cancelVoice,
  isVoiceHeld,
  lockVoice,
  putVoiceAway,
  runningVoice,
  stopAndSendVoice,
} from '@/chat/composer/voiceMessage'
import { hapticLight, hapticMedium } from '@/core/mobile/haptics'
import { useDrag, type Way } from '@/core/mobile/useDrag'
import { isQuickSecondHalf } from '@/core/window/meantPresses'

const LONG_PRESS_MS = 300
/** Up locks, left cancels: at once from here on, */
const SLIDE_PX = 70
/** and from here on when the finger lets go. Of whoever talks as he walks, the thumb rolls up to 45. */
const ARMED_PX = 55

/** What letting go does there; the bar says so. */
export function releaseAt({ x, y }: Way): 'lock' | 'cancel' | 'send' {
  if (y <= -ARMED_PX) return 'lock'
  return x <= -ARMED_PX ? 'cancel' : 'send'
}

const NO_DRIFT: Way = { x: 0, y: 0 }
const releases = { lock: lockVoice, cancel: () => void putVoiceAway(), send: () => void stopAndSendVoice() }

/** Hold to speak: the gestures of the recording buttons. `onHold` begins what the button records. */
export function useRecordPress(onHold: () => void) {
  const held = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [drift, setDrift] = useState(NO_DRIFT)
  useEffect(() => () => clearTimeout(timer.current), [])

  /** Once the finger is gone: a recording that it held. */
  function leave(): boolean {
    clearTimeout(timer.current)
    setDrift(NO_DRIFT)
    return held.current && isVoiceHeld()
  }

  const handlers = useDrag({
    begin(event) {
      held.current = false
      leave()
      if (isQuickSecondHalf(event)) return undefined // however long it is: «Отправить» stood here
      const { currentTarget, pointerId } = event
      currentTarget.setPointerCapture(pointerId)
      timer.current = setTimeout(() => {
        held.current = true
        hapticMedium()
        onHold()
      }, LONG_PRESS_MS)
      return true
    },
    move(way) {
      if (!isVoiceHeld()) return
      if (way.y > -SLIDE_PX && way.x > -SLIDE_PX) return setDrift(way)
      setDrift(NO_DRIFT)
      if (way.y > -SLIDE_PX) return void putVoiceAway()
      lockVoice()
      hapticLight()
    },
    letGo: (way) => leave() && releases[releaseAt(way)](),
    // Half a sentence mustn't leave, nor get lost.
    putBack: () => leave() && (runningVoice() ? lockVoice : cancelVoice)(),
  })

  return {
    /** How far the finger slid from where it began. */
    drift,
    /** Whether the click that follows a release belongs to a long press; asked once. */
    wasHeld() {
      const was = held.current
      held.current = false
      return was
    },
    handlers,
  }
}
