/** A higher `openRequest` opens the list again. */
export function TimerList(_props: { jid: string | null; openRequest: number }) {
  return null
}
