import { putChatDraftIfEmpty } from '@/chat/drafts/chatDrafts'
import { getPendingAttachments } from '@/chat/drafts/pendingAttachments'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { announce, type AssistantDraftRequest } from '@/core/appBus'
import { sameBareJid } from '@/core/jid'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'

export const openChatFromAssistant = (jid: string, owner: string): void =>
  announce('tremzor-tre-open-chat', { jid, owner })

/** Offers a text for a chat and opens the chat when it was taken. The answer is final. */
export function openChatWithText(jid: string, owner: string, text: string): AssistantDraftRequest['outcome'] {
  const request: AssistantDraftRequest = { jid, owner, text, outcome: 'unhandled' }
  announce('tremzor-tre-open-chat', request)
  return request.outcome
}

/** Puts the text into the open composer of its chat, else into the chat's empty draft. Answers whether it went in. */
export function insertAssistantDraft(request: AssistantDraftRequest): boolean {
  const { jid: account, contacts } = useSession.getState()
  const contact = contacts.find(({ jid }) => jid === request.jid)
  if (!sameBareJid(account, request.owner) || !contact || isRoom(contact)) return false
  if (getPendingAttachments(request.jid).length > 0 || replyDraftStore.getState().reply) {
    request.outcome = 'busy' // the text would go out with them
    return false
  }
  announce('tremzor-tre-insert-draft', request)
  if (request.outcome === 'unhandled')
    request.outcome = putChatDraftIfEmpty(request.jid, request.text) ? 'accepted' : 'busy'
  return request.outcome === 'accepted'
}
