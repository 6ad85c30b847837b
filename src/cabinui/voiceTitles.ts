/* What the switches of the open cabin do, wherever they stand. */

export const HOLD_TO_TALK = 'Держите, чтобы говорить'

export function micButtonTitle({ ptt, micOn }: { ptt: boolean; micOn: boolean }): string {
  if (ptt) return HOLD_TO_TALK
  return micOn ? 'Выключить микрофон' : 'Включить микрофон'
}

export const deafenButtonTitle = (deafened: boolean): string => (deafened ? 'Снова слышать каюту' : 'Не слышать каюту')
