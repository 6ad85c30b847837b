import { useEffect, useEffectEvent } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { perAccount, perAccountStore } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { askInPause } from '@/core/window/writing'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { encryption } from '@/xmpp/ports'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'

/** By chat, the last text that can't be encrypted, until the user was asked what to do. */
const useHeldTexts = perAccountStore<Record<string, ChatMessage | undefined>>(() => ({}))

export const noteHeldText = (message: ChatMessage): void => useHeldTexts.setState({ [message.to]: message })

/** By id, the texts that wait for the user's word about devices, each with its chat. Only the tab with the keys asks. */
export const awaitingTrust = (): Record<string, string> =>
  encryption.canEncrypt() ? useTextOutbox.getState().trustPending : {}

/** Those of which he knows: he was asked, or a notice told him. */
export const knownToWait = perAccount(() => new Map<string, string>())

/** By chat, what was queued when he last saw the question there, until he leaves. */
const useAsked = perAccountStore<Record<string, readonly string[] | undefined>>(() => ({}))

const awaitingTrustOf = (chat: string): string[] =>
  Object.entries(awaitingTrust()).flatMap(([id, to]) => (to === chat ? id : []))

// Also when he opened it himself.
useChatScreen.subscribe(({ devicesRequest }, before) => {
  if (!devicesRequest || devicesRequest === before.devicesRequest) return
  const { peerJid } = devicesRequest
  for (const id of awaitingTrustOf(peerJid)) knownToWait().set(id, peerJid)
  useHeldTexts.setState({ [peerJid]: undefined })
  useAsked.setState({ [peerJid]: Object.keys(useTextOutbox.getState().phase) })
})

/** Asks in the text's own chat, perhaps when he is back there, and not while he writes the next one. */
export function useHeldQuestion(chat: string, ask?: (chat: string, message: ChatMessage) => void): void {
  const peer = bareJid(chat)
  const noted = useHeldTexts((texts) => texts[peer])
  const asked = useAsked((texts) => texts[peer])
  // Not while it is tried once more, which may be at any moment.
  const held = useTextOutbox(({ plaintextCandidates }) => {
    const waiting = awaitingTrustOf(peer)
    if (noted && noted.id in plaintextCandidates) waiting.push(noted.id)
    return waiting.findLast((id) => !asked?.includes(id))
  })
  const askNow = useEffectEvent(() => {
    const message = held && findOwnMessage(held, peer)
    if (message) ask?.(chat, message)
  })
  useEffect(() => {
    const askAnew = () => {
      for (const id of awaitingTrustOf(peer)) knownToWait().delete(id)
      useHeldTexts.setState({ [peer]: noted })
      useAsked.setState({ [peer]: undefined })
    }
    return held ? askInPause(() => askNow(), askAnew) : undefined
  }, [held, noted, peer])
  useEffect(() => () => useAsked.setState({ [peer]: undefined }), [peer])
}
