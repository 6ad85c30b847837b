interface MemoryPanelProps {
  jid: string
  /** A text to remember, perhaps empty; null without one. */
  suggestedText: string | null
  showList: boolean
  isCurrent: () => boolean
  /** The request was taken up. */
  onDone: () => void
}

export function MemoryPanel(_props: MemoryPanelProps) {
  return null
}
