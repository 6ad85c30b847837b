import type { ChatMessage } from '@/core/session/chatMessage'
import type { OutboxPhase } from '@/xmpp/outbox/outboxItems'

export const deliveryStateTexts = {
  failed: 'Не отправилось',
  trust: 'Ждём подтверждения устройств',
  waiting: 'Ждём связь – отправим сами',
  absent: 'Вы не в группе – отправим, когда войдёте',
  retrying: 'Не прошло – повторим сами через паузу',
  encrypting: 'Шифруем и отправляем',
  read: 'Прочитано',
  server: 'На сервере',
} as const

export type DeliveryState = keyof typeof deliveryStateTexts

/** How far an own message got. Groups have no common "read": their readers are listed beside the time. */
export function deliveryState(
  message: ChatMessage,
  { isGroup, isAbsent = false, phase }: { isGroup: boolean; isAbsent?: boolean; phase?: OutboxPhase },
): DeliveryState | undefined {
  if (!message.mine || message.retracted || message.callEvent || message.omemoError) return undefined
  if (message.receipt === 'failed' || phase === 'failed') return 'failed'
  if (message.receipt === 'sending' && isAbsent && phase !== 'trust') return 'absent'
  if (message.receipt === 'sending')
    return phase === 'trust' || phase === 'waiting' || phase === 'retrying' ? phase : 'encrypting'
  return message.receipt === 'displayed' && !isGroup ? 'read' : 'server'
}
