import type { Element } from '@xmpp/client-core'
import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'
import type { ChatMessage } from '@/core/session/chatMessage'

/** Chats whose messages the desktop shell encrypts; the preview is only recognised, so that it can be dropped. */
export type SignalMode = 'signal-chat' | 'signal-preview'

const UUID_V4 = '[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}'
const SIGNAL_MODE_ID = new RegExp(`^(signal-chat|signal-preview)-${UUID_V4}$`)

export const SIGNAL_LINK_NS = 'urn:tremzor:signal-link:1'
export const SIGNAL_LINK_ID_PATTERN = new RegExp(`^signal-link-${UUID_V4}$`)

const NAMESPACES: Readonly<Record<SignalMode, string>> = {
  'signal-chat': 'urn:tremzor:signal-chat:1',
  'signal-preview': 'urn:tremzor:lab:signal-chat:1',
}
export const signalModeNamespace = (mode: SignalMode): string => NAMESPACES[mode]

export const signalModeKind = (id: string | null | undefined): SignalMode | undefined =>
  SIGNAL_MODE_ID.exec(id ?? '')?.[1] as SignalMode | undefined

export const isSignalModeMessage = (message: Pick<ChatMessage, 'id' | 'cryptoProtocol'>): boolean =>
  Boolean(message.cryptoProtocol ?? signalModeKind(message.id))

/** Whether a message element belongs to the Signal mode, by its id or by what it says about its encryption. */
export function isSignalChatMessage(message: Element): boolean {
  const isSignalNamespace = (namespace: string | undefined) => Object.values(NAMESPACES).includes(namespace ?? '')
  return (
    Boolean(signalModeKind(message.attrs.id) ?? signalModeKind(message.getChild('origin-id', NS.SID)?.attrs.id)) ||
    childElements(message).some(
      (child) =>
        (child.is('encrypted') && isSignalNamespace(child.getNS())) ||
        (child.is('encryption', NS.EME) && isSignalNamespace(child.attrs.namespace)),
    )
  )
}
