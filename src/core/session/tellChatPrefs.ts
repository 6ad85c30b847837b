import { useChatPrefs, type ChatPrefsState } from '@/core/chatprefs/chatPrefs'

/** Tells the chat preferences what happened; the session goes on when they can't be written. */
export function tellChatPrefs(change: (prefs: ChatPrefsState) => void): void {
  try {
    change(useChatPrefs.getState())
  } catch {
    // The change stays in memory, and the next one is written with it.
  }
}

/** From then on he is no stranger. Old messages, as those of an archive, don't undo that the user removed him. */
export const noteWritten = (peer: string, live: boolean): void =>
  tellChatPrefs((prefs) => {
    const { wroteTo } = prefs.get(peer)
    if (live ? !wroteTo : wroteTo === undefined) prefs.patch(peer, { wroteTo: true })
  })
