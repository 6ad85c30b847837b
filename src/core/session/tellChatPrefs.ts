import { useChatPrefs, type ChatPrefsState } from '@/core/chatprefs/chatPrefs'

/** Tells the chat preferences what happened; the session goes on when they can't be written. */
export function tellChatPrefs(change: (prefs: ChatPrefsState) => void): void {
  try {
    change(useChatPrefs.getState())
  } catch {
    // The change stays in memory, and the next one is written with it.
  }
}
