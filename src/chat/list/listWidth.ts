import { bareJid } from '@/core/jid'
import { isCompactDesktopWindow, isMobileShell } from '@/core/platform/detect'
import { readItem, writeItem } from '@/core/storedItem'

const CHAT_LIST_DEFAULT_WIDTH = 280
export const CHAT_LIST_MIN_WIDTH = 176
/** What the open chat keeps beside the list. */
export const CHAT_PANE_MIN_WIDTH = 420
const WIDEST_STORED = 7680

export interface WidthBounds {
  min: number
  max: number
}

/** On phones and in small windows the list has the whole width. */
export const canResizeChatList = (): boolean => !isMobileShell() && !isCompactDesktopWindow()

export const clampWidth = (width: number, { min, max }: WidthBounds): number =>
  Math.round(Math.max(min, Math.min(max, width)))

/** Each account has a width of its own. */
export const chatListWidthKey = (account: string): string =>
  `tremzor:chat-list-width:v1:${encodeURIComponent(bareJid(account.trim()))}`

export function loadChatListWidth(key: string): number {
  const width = Number(readItem(key))
  return width >= CHAT_LIST_MIN_WIDTH && width <= WIDEST_STORED ? Math.round(width) : CHAT_LIST_DEFAULT_WIDTH
}

export function saveChatListWidth(key: string, width: number): void {
  writeItem(key, String(width)) // if not, it holds for this run
}
