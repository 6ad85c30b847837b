export function FocusTimerCard() {
  return null
}
