import { keptItems } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'

const PREFIX = 'tremzor.plain-chat.mode.'
const CHANGED = 'tremzor:plain-chat-mode'

function storageKey(account: string, peer: string): string | null {
  const pair = [bareJid(account), bareJid(peer)]
  return pair[0] && pair[1] && pair[0] !== pair[1] ? PREFIX + JSON.stringify(pair) : null
}

/** Whoever switched encryption on again mustn't find it off after a crash. */
const modes = keptItems('tremzor.plain-chat', PREFIX)

/** Whether the user lets messages to that person go out without encryption. */
export function isPlainChatMode(account: string, peer: string): boolean {
  const key = storageKey(account, peer)
  return key !== null && modes.read(key) === '1'
}

/** Answers whether there is such a chat. */
export function setPlainChatMode(account: string, peer: string, on: boolean): boolean {
  const key = storageKey(account, peer)
  if (!key) return false
  modes.write(key, on ? '1' : '0')
  window.dispatchEvent(new Event(CHANGED))
  return true
}

/** Calls the listener when the mode of any chat may have changed, in this window or another. */
export function subscribePlainChatMode(listener: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => {
    if (!key || key.startsWith(PREFIX)) listener()
  }
  window.addEventListener(CHANGED, listener)
  window.addEventListener('storage', onStorage)
  return () => {
    window.removeEventListener(CHANGED, listener)
    window.removeEventListener('storage', onStorage)
  }
}
