import type { PointerEvent } from 'react'
import { cabinSession } from '@/cabins/ports'

/* What the switches of the open cabin's microphone and sound say and do, wherever they stand. */

export function micButtonTitle({ ptt, micOn }: { ptt: boolean; micOn: boolean }): string {
  if (ptt) return 'Держите, чтобы говорить'
  return micOn ? 'Выключить микрофон' : 'Включить микрофон'
}

export const deafenButtonTitle = (deafened: boolean): string => (deafened ? 'Снова слышать каюту' : 'Не слышать каюту')

const release = () => cabinSession.pttUp()

/** Of a button that is held to talk. Its mark tells that Space talks there too. */
export const pushToTalkHandlers = () => ({
  'data-push-to-talk': '',
  onPointerDown(event: PointerEvent<HTMLElement>) {
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    cabinSession.pttDown()
  },
  onPointerUp: release,
  onPointerCancel: release,
  onPointerLeave: release,
})
