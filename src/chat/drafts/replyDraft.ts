import { perAccountStore } from '@/core/account/perAccount'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'

/** The message that the text being written answers. */
export type ReplyDraft = Pick<
  ChatMessage,
  'id' | 'body' | 'from' | 'to' | 'mine' | 'mucNick' | 'mediaKind' | 'fileName'
>

interface ReplyDraftStore {
  reply: ReplyDraft | null
  /** Nothing clears it. A message of the Signal mode can't be quoted and changes nothing. */
  setReply: (message: ChatMessage | null) => void
  clearReply: () => void
}

export const replyDraftStore = perAccountStore<ReplyDraftStore>((set) => ({
  reply: null,
  setReply(message) {
    if (!message) return set({ reply: null })
    if (isSignalModeMessage(message)) return
    const { id, body, from, to, mine, mucNick, mediaKind, fileName } = message
    set({ reply: { id, body, from, to, mine, mucNick, mediaKind, fileName } })
  },
  clearReply: () => set({ reply: null }),
}))
