export function FocusBreakNotice(_props: { busy: boolean }) {
  return null
}
