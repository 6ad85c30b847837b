import type { ChatMessage } from '@/core/session/chatMessage'
import { encryption } from '@/xmpp/ports'

/** Whether the user wrote it on this device. Those of his other devices may have had other readers. */
export const isWrittenHere = ({ mine, omemoError, senderDevice }: ChatMessage): boolean =>
  mine && !omemoError && (senderDevice === undefined || senderDevice === encryption.getDeviceId())
