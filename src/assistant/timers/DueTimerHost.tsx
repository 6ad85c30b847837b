export function DueTimerHost(_props: { blocked: boolean }) {
  return null
}
