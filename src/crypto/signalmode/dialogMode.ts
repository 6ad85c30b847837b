import { announce, onAnnounced } from '@/core/appBus'
import { keepItem } from '@/core/keptStorage'
import { pairKey, signalChatPair } from '@/crypto/signalmode/signalShell'
import type { SignalModeKind } from '@/xmpp/ports'

/** How a dialog's new messages are encrypted. */
export type DialogMode = 'signal' | 'omemo'

const storageKey = (account: string, peer: string): string | undefined => {
  const pair = signalChatPair(account, peer)
  return (pair && `tremzor.signal-chat.mode.${pairKey(pair)}`) || undefined
}

/** What the user chose for the dialog, if anything. */
export function signalChatMode(account: string, peer: string): DialogMode | null {
  const key = storageKey(account, peer)
  const stored = key && localStorage.getItem(key)
  return stored === 'signal' || stored === 'omemo' ? stored : null
}

export function setSignalChatMode(account: string, peer: string, mode: DialogMode): void {
  const key = storageKey(account, peer)
  if (!key) return
  keepItem(key, mode)
  announce('tremzor:signal-chat-mode')
}

export const onSignalChatModeChange = (listener: () => void): (() => void) =>
  onAnnounced('tremzor:signal-chat-mode', listener)

/** The shell's channel where the dialog uses it; null for the ordinary one. */
export const chatCryptoMode = (account: string, peer: string): SignalModeKind | null =>
  signalChatMode(account, peer) === 'signal' ? 'signal-chat' : null
