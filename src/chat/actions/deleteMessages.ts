import { countOf } from '@/core/countOf'
import { leaveRows } from '@/chat/messages/walkMessages'
import { requestComposerFocus } from '@/chat/text/chatEvents'
import { confirmAction } from '@/core/ask/confirm'
import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { conversationKey, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isUnsent } from '@/core/session/messageMerge'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { asItStands } from '@/core/session/storedMessages'
import { dropFileOf } from '@/media/outbox/fileOutbox'
import { deleteMessagesForMe, mayModerate, moderateMessage, retractMessages } from '@/xmpp/actions/editAndRetract'
import { dropQueuedText } from '@/xmpp/outbox/textOutbox'
import { isWrittenHere } from '@/xmpp/sending/isWrittenHere'

const dropWaitingFile = ({ id, mediaKind }: ChatMessage) => mediaKind === 'videonote' && dropFileOf(id)

function deleteRows(peer: string, messages: readonly ChatMessage[]): void {
  leaveRows(new Set(messages.map(messageIdentity)))
  deleteMessagesForMe(peer, messages)
}

const isWithdrawn = (message: ChatMessage) => dropQueuedText(message.id) === 'queued' || dropWaitingFile(message)

/** Takes an own message back that never went out; true when nobody else has to delete it. */
export function withdrawQueuedMessage(peer: string, message: ChatMessage): boolean {
  if (!message.mine || !isWithdrawn(message)) return false
  deleteRows(peer, [message])
  return true
}

/** Throws with a text for the user. */
async function deleteForEveryone(peer: string, message: ChatMessage): Promise<void> {
  if (withdrawQueuedMessage(peer, message)) return
  if (message.mine) retractMessages(peer, [message])
  else await moderateMessage(peer, message)
}

const lines = (...parts: readonly string[]) => parts.join('\n')

const MODERATION_QUESTION = lines(
  'Удалить сообщение у всех участников группы?',
  '',
  'Это модерация: нужны права модератора или владельца.',
  'Сообщение исчезнет и из истории группы на сервере.',
)
const GOES_IN_TREMZOR = '• В Tremzor – исчезнет.'
const GOES_ONCE_CONFIRMED = '• В Tremzor – исчезнет, когда другие подтвердят это устройство.'
const ROOM_RETRACTION_QUESTION = lines(
  'Удалить сообщение у всех участников группы?',
  '',
  GOES_IN_TREMZOR,
  '• В других приложениях может остаться.',
)
const RETRACTION_QUESTION = lines(
  'Удалить сообщение у всех?',
  '',
  GOES_IN_TREMZOR,
  '• Другие приложения на Android и iOS отзыв в личке могут не',
  '  применить: у них он работает только в группах. Там сообщение останется.',
  '• Гарантии нет: сеть XMPP децентрализована.',
)

/**
 * Nobody takes a deletion from a device that he hasn't confirmed. Whoever has read something from here has confirmed this
 * one.
 */
function isFromNewDevice(peer: string, message: ChatMessage): boolean {
  const { jid, messages } = useSession.getState()
  const here = messages[conversationKey(jid ?? '', peer)]?.filter(isWrittenHere) ?? []
  return !isWrittenHere(message) && !here.some(({ readBy, receipt }) => readBy?.length || receipt === 'displayed')
}

const JUST_WRITTEN_MS = 60 * 60_000

/** Whoever wrote into the wrong chat is in haste, and with the text goes the menu that deletes it for the others. */
function offerToDeleteForEveryone(peer: string, messages: readonly ChatMessage[]): void {
  const isElsewhere = (message: ChatMessage) =>
    message.mine && message.encrypted && !isUnsent(message) && !isSignalModeMessage(message)
  const isNew = ({ ts }: ChatMessage) => serverNow() - ts <= JUST_WRITTEN_MS
  const left = messages.filter((message) => isElsewhere(message) && isNew(message))
  if (left.length === 0 || sameBareJid(peer, useSession.getState().jid)) return
  const onClick = () => {
    retractMessages(peer, left)
    showToast('Удаляем у всех', { brief: true })
  }
  showToast('Удалено только у вас', { action: { label: 'Удалить у всех', onClick } })
}

/** What is still on its way is to reach nobody: once it is gone from here, its author can't take it back. */
function deleteForMe(peer: string, pressed: readonly ChatMessage[]): void {
  const messages = pressed.map((message) => asItStands(peer, message))
  const isOnItsWay = (message: ChatMessage) =>
    message.mine && message.receipt === 'sending' && !isSignalModeMessage(message)
  const left = messages.filter((message) => isOnItsWay(message) && !isWithdrawn(message))
  deleteRows(peer, messages)
  if (left.length > 0) retractMessages(peer, left)
  offerToDeleteForEveryone(peer, messages)
}

export async function askToDeleteForMe(peer: string, message: ChatMessage): Promise<void> {
  if (!(await confirmAction('Удалить сообщение только на этом устройстве?', 'Удалить', { danger: true }))) return
  deleteForMe(peer, [message])
}

/** An own message is taken back. In a room others can be deleted too, by whoever may moderate it. */
export async function askToDeleteForEveryone(peer: string, message: ChatMessage, isRoom: boolean): Promise<void> {
  const isOwnInRoom = message.mine && !mayModerate(peer)
  const usual = !isRoom ? RETRACTION_QUESTION : isOwnInRoom ? ROOM_RETRACTION_QUESTION : MODERATION_QUESTION
  const question = isFromNewDevice(peer, message) ? usual.replace(GOES_IN_TREMZOR, GOES_ONCE_CONFIRMED) : usual
  if (!(await confirmAction(question, 'Удалить', { danger: true }))) return
  try {
    await deleteForEveryone(peer, message)
  } catch (error) {
    showToast(userErrorText(error))
    requestComposerFocus()
  }
}

const MESSAGES = ['сообщение', 'сообщения', 'сообщений'] as const

interface BulkDeletion {
  peer: string
  isRoom: boolean
  /** In the order of the list. */
  selected: readonly ChatMessage[]
  /** Told "3 из 12" before each message that takes time. */
  onProgress: (text: string) => void
}

/** Deletes on this device; false when the user thought better of it. */
export async function deleteSelectedForMe({
  peer,
  selected,
}: Pick<BulkDeletion, 'peer' | 'selected'>): Promise<boolean> {
  const question = `Удалить ${countOf(selected.length, ...MESSAGES)} на этом устройстве?`
  if (!selected.length || !(await confirmAction(question, 'Удалить', { danger: true }))) return false
  deleteForMe(peer, selected)
  return true
}

/** Deletes for everybody, those of others one after the other; false when nothing was begun. */
export async function deleteSelectedForEveryone({
  peer,
  isRoom,
  selected,
  onProgress,
}: BulkDeletion): Promise<boolean> {
  const targets = isRoom ? selected : selected.filter((message) => message.mine)
  const count = targets.length
  if (!count) {
    if (selected.length) showToast('В личке удалить у всех можно только свои сообщения.')
    return false
  }
  const others = selected.length - count
  const question = isRoom
    ? lines(
        `Удалить ${countOf(count, ...MESSAGES)} у всех в группе?`,
        ...(targets.every(({ mine }) => mine) ? [] : ['', 'Для чужих нужны права модератора или владельца.']),
      )
    : lines(
        `Удалить ${countOf(count, 'своё сообщение', 'своих сообщения', 'своих сообщений')} у всех?`,
        '',
        'Другие приложения на Android и iOS могут не применить отзыв в личке – у них сообщения останутся.',
        ...(others ? ['', `Чужих пропущено: ${others}.`] : []),
      )
  if (!(await confirmAction(question, 'Удалить', { danger: true }))) return false

  const failures = new Set<string>()
  const isQueued = (message: ChatMessage) => message.mine && !isSignalModeMessage(message)
  const own = targets.filter(isQueued)
  const left = own.filter((message) => !withdrawQueuedMessage(peer, message))
  retractMessages(peer, left)
  let done = own.length - left.length
  for (const [index, message] of targets.filter((message) => !isQueued(message)).entries()) {
    onProgress(`${own.length + index + 1} из ${count}`)
    try {
      await deleteForEveryone(peer, message)
      done += 1
    } catch (error) {
      failures.add(userErrorText(error))
    }
  }
  log.info('msg', 'bulk delete done', { peer, requested: count, queued: left.length, done })
  if (failures.size)
    showToast(lines(`Удалено ${done} из ${count - left.length}.`, '', 'Не получилось:', ...[...failures].slice(0, 3)))
  return true
}
