import { assistantListenBlock } from '@/assistant/listenBlock'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/** Whom the assistant serves: a bare JID, or null while nobody is signed in. The JID's resource changes at each reconnect. */
export const assistantAccount = (): string | null => bareJid(useSession.getState().jid) || null

export const useAssistantAccount = (): string | null => useSession(({ jid }) => bareJid(jid) || null)

/** Whether it still serves that account (or still nobody), and may act. */
export const isAssistantAccountActive = (jid: string | null): boolean =>
  !assistantListenBlock.getState().blocked && assistantAccount() === (bareJid(jid) || null)
