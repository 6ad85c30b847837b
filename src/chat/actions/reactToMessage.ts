import { answerLeaves } from '@/chat/drafts/replyDraft'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { toggleReaction } from '@/xmpp/sending/reactions'

/** Adds the emoji to the own reactions, or takes it back. */
export function reactToMessage(peer: string, message: ChatMessage, emoji: string): void {
  try {
    answerLeaves.tell(peer, message)
    toggleReaction(peer, message, emoji)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
