import { useEffect, useEffectEvent } from 'react'
import { perAccountStore } from '@/core/account/perAccount'
import type { ChatMessage } from '@/core/session/chatMessage'
import { askInPause } from '@/core/window/writing'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

/** By chat, the last text that encryption holds back, until the user was asked what to do. */
const useHeldTexts = perAccountStore<Record<string, ChatMessage | undefined>>(() => ({}))

export const noteHeldText = (chat: string, message: ChatMessage): void => useHeldTexts.setState({ [chat]: message })

/** Asks in the text's own chat, perhaps when he is back there, and not while he writes the next one. */
export function useHeldQuestion(chat: string, ask?: (chat: string, message: ChatMessage) => void): void {
  const held = useHeldTexts((texts) => texts[chat])
  const askNow = useEffectEvent((message: ChatMessage) => {
    useHeldTexts.setState({ [chat]: undefined })
    const { trustPending, plaintextCandidates } = useTextOutbox.getState()
    if (message.id in trustPending || message.id in plaintextCandidates) ask?.(chat, message)
  })
  useEffect(() => (held ? askInPause(() => askNow(held)) : undefined), [held])
}
