/* What the switches of the open cabin do, wherever they stand. */

export function micButtonTitle({ ptt, micOn }: { ptt: boolean; micOn: boolean }): string {
  if (ptt) return 'Держите, чтобы говорить'
  return micOn ? 'Выключить микрофон' : 'Включить микрофон'
}

export const deafenButtonTitle = (deafened: boolean): string => (deafened ? 'Снова слышать каюту' : 'Не слышать каюту')
