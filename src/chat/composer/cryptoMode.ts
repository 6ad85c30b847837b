import { useSyncExternalStore } from 'react'
import { signalMode, type SignalModeKind } from '@/xmpp/ports'

const CHANGES = ['tremzor:signal-chat-mode', 'tremzor:signal-pilot-mode']

/** Calls the listener when a chat may have changed its channel. */
function onSignalModeChange(listener: () => void): () => void {
  for (const change of CHANGES) window.addEventListener(change, listener)
  return () => {
    for (const change of CHANGES) window.removeEventListener(change, listener)
  }
}

export const cryptoModeOf = (owner: string, chat: string): SignalModeKind | null =>
  owner ? signalMode.chatCryptoMode(owner, chat) : null

export const useCryptoMode = (owner: string, chat: string): SignalModeKind | null =>
  useSyncExternalStore(onSignalModeChange, () => cryptoModeOf(owner, chat))
