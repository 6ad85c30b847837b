import { perAccountStore } from '@/core/account/perAccount'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { signal } from '@/core/signal'

/** The message that the text being written answers. */
export type ReplyDraft = Omit<ChatMessage, 'ts'>

interface ReplyDraftStore {
  reply: ReplyDraft | null
  /** Nothing clears it. A message of the Signal mode can't be quoted and changes nothing. */
  setReply: (message: ChatMessage | null) => void
  clearReply: () => void
}

export const replyDraftStore = perAccountStore<ReplyDraftStore>((set) => ({
  reply: null,
  setReply(message) {
    if (message && isSignalModeMessage(message)) return
    set({ reply: message && { ...message } }) // chosen anew, the same one leads to the field again
  },
  clearReply: () => set({ reply: null }),
}))

/**
 * Told right before something is sent: its chat, and what it answers. Without a quote that is all that was said since the
 * user's last word. A smiley is for the writer alone.
 */
export const answerLeaves = signal<[chat: string, answered: readonly ReplyDraft[], isSmiley?: boolean]>()

/** Something without a quote is about to be sent there. */
export function tellAnswer(chat: string): void {
  const said = messagesWith(chat)
  answerLeaves.tell(chat, said.slice(said.findLastIndex(({ mine }) => mine) + 1))
}
