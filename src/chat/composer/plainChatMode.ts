import { bareJid } from '@/core/jid'

const PREFIX = 'tremzor.plain-chat.mode.'
const CHANGED = 'tremzor:plain-chat-mode'

function storageKey(account: string, peer: string): string | null {
  const pair = [bareJid(account), bareJid(peer)]
  return pair[0] && pair[1] && pair[0] !== pair[1] ? PREFIX + JSON.stringify(pair) : null
}

/** Whether the user lets texts to that person go out without encryption. */
export function isPlainChatMode(account: string, peer: string): boolean {
  const key = storageKey(account, peer)
  try {
    return key !== null && localStorage.getItem(key) === '1'
  } catch {
    return false
  }
}

/** Answers whether it was kept. */
export function setPlainChatMode(account: string, peer: string, on: boolean): boolean {
  const key = storageKey(account, peer)
  if (!key) return false
  try {
    if (on) localStorage.setItem(key, '1')
    else localStorage.removeItem(key)
  } catch {
    return false
  }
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
