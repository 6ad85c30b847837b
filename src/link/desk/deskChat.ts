import { showToast } from '@/core/notify/toast'
import { currentDeskLink, isChannelOpen, isTrusted, sendDeskMessage } from '@/link/desk/deskLink'
import { type DeskChatLine, getDeskState, patchDeskState } from '@/link/desk/deskState'
import { getLinkSession } from '@/link/session/sessionState'

const LONGEST = 2000
const LINES_KEPT = 60
const TOAST_LENGTH = 120

function addLine(from: DeskChatLine['from'], text: string): void {
  const { chat, chatCount } = getDeskState()
  patchDeskState({ chat: [...chat, { from, text, at: Date.now() }].slice(-LINES_KEPT), chatCount: chatCount + 1 })
}

/** Answers what went wrong, for the user. */
export function sendDeskChat(draft: string): string | null {
  const text = draft.trim()
  if (isTrusted()) return 'Чат недоступен в доверенном сеансе'
  if (!text) return null
  if (text.length > LONGEST) return 'Слишком длинное сообщение'
  const link = currentDeskLink()
  if (!link || !isChannelOpen(link)) return 'Канал ещё не открыт'
  if (getLinkSession().lost) return 'Связь оборвалась. Отправьте, когда она вернётся.'
  sendDeskMessage({ t: 'chat', text }, link)
  addLine('me', text)
  return null
}

export function takeDeskChat(text: string): void {
  addLine('peer', text)
  // Whoever sits at the computer may have another window in front.
  if (getDeskState().role === 'host') showToast(`Link: ${text.slice(0, TOAST_LENGTH)}`)
}
