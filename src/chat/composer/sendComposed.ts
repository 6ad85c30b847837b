import { isPlainChatMode } from '@/chat/composer/plainChatMode'
import { getChatDraft, clearChatDraft } from '@/chat/drafts/chatDrafts'
import { returnText, type WritingPlace } from '@/chat/drafts/composerDraft'
import { answerLeaves, replyDraftStore } from '@/chat/drafts/replyDraft'
import { perAccount } from '@/core/account/perAccount'
import { confirmAction } from '@/core/ask/confirm'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { asItStands, idForOthers } from '@/core/session/storedMessages'
import { isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'
import { sendPlainChatText } from '@/xmpp/sending/plainText'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** The quote above the field of that chat: it goes with what is sent there next, whatever that is. */
export function takeReply(chat: string): ReplyTarget | undefined {
  const { reply, clearReply } = replyDraftStore.getState()
  answerLeaves.tell(chat)
  if (!reply || !sameBareJid(reply.mine ? reply.to : reply.from, chat)) return undefined
  clearReply()
  return { id: idForOthers(chat, reply), body: asItStands(chat, reply).body, from: reply.from }
}

/** Queues a message for its chat. One that can't be queued comes back to where it was written. */
export async function sendOrReturn(
  place: WritingPlace,
  text: string,
  replyTo?: ReplyTarget,
  onOmemoBlocked?: (message: ChatMessage) => void,
): Promise<void> {
  try {
    await sendChatMessage(place.chat, text, { replyTo, onOmemoBlocked })
  } catch (error) {
    if (!isCurrentFileOwner(place.owner)) return
    returnText(place, text)
    showToast(`Не удалось отправить: ${userErrorText(error)}`)
  }
}

/** By chat: under which id its draft has left without encryption, and perhaps arrived. */
const plainTries = perAccount(() => new Map<string, string>())

/** Other words are another message. */
export const noteWordsChanged = (chat: string): void => void plainTries().delete(chat)

const PLAIN_QUESTION =
  'Сервер сможет прочитать сообщение. Подлинность собеседника не подтверждена сквозным шифрованием. Отправить?'

/**
 * Sends one message without encryption once the user agreed to exactly that. `unchanged` tells whether the composer
 * still holds what was agreed to. Answers whether the text left.
 */
export async function sendComposedInClear(
  { owner, chat }: WritingPlace,
  written: string,
  unchanged: () => boolean,
): Promise<boolean> {
  try {
    const agreed = await confirmAction(PLAIN_QUESTION, 'Отправить без шифрования', { danger: true })
    if (!agreed || !isCurrentFileOwner(owner) || !unchanged() || !isPlainChatMode(owner, chat)) return false
    const id = plainTries().get(chat) ?? makeId('m')
    plainTries().set(chat, id)
    await sendPlainChatText(owner, chat, written.trim(), id)
    noteWordsChanged(chat)
    if (!isCurrentFileOwner(owner)) return false
    if (getChatDraft(chat) === written) clearChatDraft(chat)
    return true
  } catch (error) {
    if (isCurrentFileOwner(owner)) showToast(userErrorText(error, 'Не удалось отправить сообщение'))
    return false
  }
}
