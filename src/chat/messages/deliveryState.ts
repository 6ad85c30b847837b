import type { ChatMessage } from '@/core/session/chatMessage'
import type { RoomAbsence } from '@/core/session/contact'
import type { OutboxPhase } from '@/xmpp/outbox/outboxItems'

export const deliveryStateTexts = {
  failed: 'Не отправилось',
  trust: 'Ждём подтверждения устройств',
  reader: 'Ждём собеседника – отправим сами',
  members: 'Ждём участников – отправим сами',
  approval: 'Ждём подтверждения участников',
  keys: 'Шифрование ещё не открылось – отправим сами',
  disk: 'Проверьте место на диске – отправим сами',
  serverDisk: 'На сервере нет места – отправим сами',
  waiting: 'Ждём связь – отправим сами',
  absent: 'Вы не в группе – отправим, когда войдёте',
  ended: 'Группа закрыта – сообщение осталось у вас',
  retrying: 'Не прошло – повторим сами через паузу',
  encrypting: 'Шифруем и отправляем',
  read: 'Прочитано',
  server: 'На сервере',
} as const

export type DeliveryState = keyof typeof deliveryStateTexts

interface Delivery {
  isGroup: boolean
  /** Why the user isn't in the group. */
  absence?: RoomAbsence
  /** Somebody is in the group, and nobody there is allowed to read. */
  needsApproval?: boolean
  phase?: OutboxPhase
}

/** How far an own message got. Groups have no common "read": their readers are listed beside the time. */
export function deliveryState(
  message: ChatMessage,
  { isGroup, absence, needsApproval = false, phase }: Delivery,
): DeliveryState | undefined {
  if (!message.mine || message.retracted || message.callEvent || message.omemoError) return undefined
  if (message.receipt === 'failed' || phase === 'failed') return 'failed'
  if (message.receipt === 'sending' && absence && phase !== 'trust') return absence === 'ended' ? 'ended' : 'absent'
  if (message.receipt === 'sending' && phase === 'reader' && isGroup) return needsApproval ? 'approval' : 'members'
  if (message.receipt === 'sending' && message.mediaKind === 'videonote' && message.sendError) return 'waiting'
  if (message.receipt === 'sending') return phase === undefined || phase === 'inflight' ? 'encrypting' : phase
  return message.receipt === 'displayed' && !isGroup ? 'read' : 'server'
}
