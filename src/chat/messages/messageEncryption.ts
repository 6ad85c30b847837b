import { FROM_REFUSED } from '@/xmpp/notify/notificationTexts'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRefusedWriting } from '@/crypto/trust/deviceTrust'

/** Nothing proves who wrote a message that came without encryption. In rooms the server vouches for the nick. */
export const isUnproven = (message: ChatMessage, isRoom: boolean): boolean =>
  !isRoom &&
  !message.mine &&
  !message.encrypted &&
  !message.omemoError &&
  !message.callEvent &&
  !message.retracted &&
  !message.mucNick &&
  !isSignalModeMessage(message)

/** The user refused the device before it wrote this. A later confirmation clears it. */
export const isFromRefused = ({ authenticatedSender, senderDevice, ts }: ChatMessage): boolean =>
  authenticatedSender !== undefined && isRefusedWriting(authenticatedSender, senderDevice, ts)

/** An own message counts as encrypted only once it went out, so before that there is nothing to say. */
const isUndecided = ({ mine, encrypted, receipt }: ChatMessage) =>
  mine && !encrypted && (receipt === 'sending' || receipt === 'failed')

export function encryptionLabel(message: ChatMessage): string | undefined {
  if (message.omemoError) return 'Не удалось расшифровать'
  if (isFromRefused(message)) return FROM_REFUSED
  if (isUndecided(message)) return undefined
  return message.encrypted ? 'Зашифровано' : 'Без шифрования'
}

/** Whether the stamp carries an open lock. */
export const showsOpenLock = (message: ChatMessage, isRoom: boolean): boolean =>
  !message.encrypted &&
  !message.callEvent &&
  !message.retracted &&
  !isUnproven(message, isRoom) &&
  !isUndecided(message)
