/**
 * Decides what one back step on the notes screen does. The handler reads the state anew at each
 * call, runs at most one action and returns true, or returns false when it has nothing to close
 * and the step is free for others.
 */
interface BackState {
  choice: boolean
  exportOpen: boolean
  contextOpen: boolean
  noteOpen: boolean
  /** One column shows at a time. */
  compact: boolean
}

interface BackActions {
  closeChoice: () => void
  closeExport: () => void
  closeContext: () => void
  list: () => void
}

/**
 * Measured at each call, so a resized window counts at once; exactly 760 px is still compact.
 */
export const isCompact = (): boolean => matchMedia('(max-width: 760px)').matches

/** What a back step closes, the innermost first. */
export function zozazudBackHandler(getState: () => BackState, actions: BackActions): () => boolean {
  return () => {
    // On a compact screen with links over a note, the first step closes the links and the next
    // goes to the list. On a wide one the first step already goes to the list, which closes the
    // links too.
    const { choice, exportOpen, contextOpen, noteOpen, compact } = getState()
    if (choice) actions.closeChoice()
    else if (exportOpen) actions.closeExport()
    else if (compact && contextOpen && noteOpen) actions.closeContext()
    else if (noteOpen) actions.list()
    else return false
    return true
  }
}
