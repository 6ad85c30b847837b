/** The running remote desktop. `full`: it has a window to itself; else a card on the Link page. */
export function LinkSessionView({ full: _full = false }: { full?: boolean }) {
  return null
}
