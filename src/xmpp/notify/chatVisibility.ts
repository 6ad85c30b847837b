import { bareJid } from '@/core/jid'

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
