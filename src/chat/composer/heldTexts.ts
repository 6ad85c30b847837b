import { useEffect, useEffectEvent } from 'react'
import { perAccountStore } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { askInPause } from '@/core/window/writing'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

/** By chat, the last text that encryption holds back, until the user was asked what to do. */
const useHeldTexts = perAccountStore<Record<string, ChatMessage | undefined>>(() => ({}))

export const noteHeldText = (message: ChatMessage): void => useHeldTexts.setState({ [message.to]: message })

/** Asks in the text's own chat, perhaps when he is back there, and not while he writes the next one. */
export function useHeldQuestion(chat: string, ask?: (chat: string, message: ChatMessage) => void): void {
  const held = useHeldTexts((texts) => texts[bareJid(chat)])
  // Not while it is tried once more, which may be at any moment.
  const isHeld = useTextOutbox(
    ({ trustPending, plaintextCandidates }) =>
      held !== undefined && (held.id in trustPending || held.id in plaintextCandidates),
  )
  const askNow = useEffectEvent((message: ChatMessage) => {
    useHeldTexts.setState({ [message.to]: undefined })
    ask?.(chat, message)
  })
  useEffect(() => (held && isHeld ? askInPause(() => askNow(held)) : undefined), [held, isHeld])
}
