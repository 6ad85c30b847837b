import { useEffect, useEffectEvent } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { perAccount, perAccountStore } from '@/core/account/perAccount'
import { bareJid, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { askInPause } from '@/core/window/writing'
import { closedDevicesOf } from '@/crypto/manager/unconfirmedDevices'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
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

/** By chat, what was queued when he last saw the question there, and the devices it was about, until he leaves. */
const useAsked = perAccountStore<Record<string, readonly (string | number)[] | undefined>>(() => ({}))

/**
 * By chat, a file that a friend's new device can't open. Files don't wait for the user's word as texts do: they leave for
 * the other devices, and need it only where there is none.
 */
export const useClosedFiles = perAccountStore<Record<string, string | undefined>>(() => ({}))

export const closedFileIn = (chat: string): string | undefined =>
  closedDevicesOf(chat).length > 0 ? useClosedFiles.getState()[chat] : undefined

/** One question is enough for all photos of an evening. */
export function noteTriedFile({ messageId, to }: { messageId: string; to: string }): void {
  const chat = bareJid(to)
  if (isRoomJid(chat) || sameBareJid(chat, getLocalJid()) || closedFileIn(chat)) return
  const asked = useAsked.getState()[chat] ?? []
  if (closedDevicesOf(chat).some((id) => !asked.includes(id))) useClosedFiles.setState({ [chat]: messageId })
}

const awaitingTrustOf = (chat: string): string[] =>
  Object.entries(awaitingTrust()).flatMap(([id, to]) => (to === chat ? id : []))

// Also when he opened it himself.
useChatScreen.subscribe(({ devicesRequest }, before) => {
  if (!devicesRequest || devicesRequest === before.devicesRequest) return
  const { peerJid } = devicesRequest
  for (const id of awaitingTrustOf(peerJid)) knownToWait().set(id, peerJid)
  const file = closedFileIn(peerJid)
  if (file) knownToWait().set(file, peerJid)
  useHeldTexts.setState({ [peerJid]: undefined })
  useClosedFiles.setState({ [peerJid]: undefined })
  useAsked.setState({ [peerJid]: [...Object.keys(useTextOutbox.getState().phase), ...closedDevicesOf(peerJid)] })
})

/** Asks in the text's own chat, perhaps when he is back there, and not while he writes the next one. */
export function useHeldQuestion(chat: string, ask?: (chat: string, message?: ChatMessage) => void): void {
  const peer = bareJid(chat)
  const noted = useHeldTexts((texts) => texts[peer])
  const asked = useAsked((texts) => texts[peer])
  const file = useClosedFiles((files) => files[peer])
  // Not while it is tried once more, which may be at any moment.
  const held = useTextOutbox(({ plaintextCandidates }) => {
    const waiting = awaitingTrustOf(peer)
    if (noted && noted.id in plaintextCandidates) waiting.push(noted.id)
    return waiting.findLast((id) => !asked?.includes(id))
  })
  const askNow = useEffectEvent(() => {
    const message = held && findOwnMessage(held, peer)
    if (message || closedFileIn(peer)) ask?.(chat, message || undefined)
  })
  useEffect(() => {
    const askAnew = () => {
      for (const id of awaitingTrustOf(peer)) knownToWait().delete(id)
      useHeldTexts.setState({ [peer]: noted })
      useClosedFiles.setState({ [peer]: file })
      useAsked.setState({ [peer]: undefined })
    }
    return held || file ? askInPause(() => askNow(), askAnew) : undefined
  }, [held, noted, file, peer])
  useEffect(() => () => useAsked.setState({ [peer]: undefined }), [peer])
}
