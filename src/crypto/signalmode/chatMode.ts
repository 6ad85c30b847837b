import { announce, onAnnounced } from '@/core/appBus'
import { keepItem } from '@/core/keptStorage'
import { readItem } from '@/core/storedItem'
import { pairKey, signalChatPair } from '@/crypto/signalmode/signalShell'
import type { SignalModeKind } from '@/xmpp/ports'

/** How a chat's new messages are encrypted. */
export type ChatMode = 'signal' | 'omemo'

const storageKey = (account: string, peer: string): string | undefined => {
  const pair = signalChatPair(account, peer)
  return (pair && `tremzor.signal-chat.mode.${pairKey(pair)}`) || undefined
}

/** What the user chose for the chat, if anything. */
export function signalChatMode(account: string, peer: string): ChatMode | null {
  const key = storageKey(account, peer)
  const stored = key && readItem(key)
  return stored === 'signal' || stored === 'omemo' ? stored : null
}

export function setSignalChatMode(account: string, peer: string, mode: ChatMode): void {
  const key = storageKey(account, peer)
  if (!key) return
  if (!keepItem(key, mode)) throw new Error('mode not stored')
  announce('tremzor:signal-chat-mode')
}

export const onSignalChatModeChange = (listener: () => void): (() => void) =>
  onAnnounced('tremzor:signal-chat-mode', listener)

/** The shell's channel where the chat uses it; null for the ordinary one. */
export const chatCryptoMode = (account: string, peer: string): SignalModeKind | null =>
  signalChatMode(account, peer) === 'signal' ? 'signal-chat' : null
