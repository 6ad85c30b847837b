import { bareJid } from '@/core/jid'
import { signal } from '@/core/signal'

interface ChatView {
  account: string
  peer: string
  visible(): boolean
}

const views = new Set<ChatView>()

/** An open chat view tells whether the user can see it; the answer unregisters it. */
export function registerChatVisibility(
  account: string | null | undefined,
  peer: string | null | undefined,
  visible: () => boolean,
): () => void {
  if (!account || !peer) return () => {}
  const view = { account: bareJid(account), peer: bareJid(peer), visible }
  views.add(view)
  return () => void views.delete(view)
}

const viewsOf = (account: string, peer: string) =>
  [...views].filter((view) => view.account === bareJid(account) && view.peer === bareJid(peer))

function shows(view: ChatView): boolean {
  try {
    return view.visible()
  } catch {
    return false
  }
}

export const isChatVisible = (account: string, peer: string): boolean => viewsOf(account, peer).some(shows)

/** Whether the chat is on screen; without a registered view, whether it is the active one. */
export function isChatOnScreen(
  account: string | null | undefined,
  peer: string | null | undefined,
  activeChat: string | null | undefined,
): boolean {
  if (!account || !peer) return false
  if (viewsOf(account, peer).length > 0) return isChatVisible(account, peer)
  return bareJid(activeChat) === bareJid(peer)
}

/**
 * Where somebody stands in a chat: at its `end`, at the first text that he had `missed`, with the others below, or further
 * `up`. What comes at the end is news until he has been there.
 */
type Standing = 'end' | 'missed' | 'up'
const standings = new Map<string, Exclude<Standing, 'end'>>()
const endSeen = signal()
/** Told when somebody comes back to the end of a chat. */
export const onEndSeen = endSeen.subscribe
export const standingIn = (peer: string): Standing => standings.get(bareJid(peer)) ?? 'end'

export function noteStanding(peer: string, standing: Standing): void {
  if (standing !== 'end') standings.set(bareJid(peer), standing)
  else if (standings.delete(bareJid(peer))) endSeen.tell()
}

/** Whoever leaves a chat hasn't been at its end. */
export const forgetStanding = (peer: string): void => void standings.delete(bareJid(peer))
