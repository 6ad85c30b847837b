import { perAccountStore } from '@/core/account/perAccount'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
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

/** Told right before something is sent to a chat. `to`: a smiley, which only the writer of that text awaits. */
export const answerLeaves = signal<[chat: string, to?: ReplyDraft]>()
