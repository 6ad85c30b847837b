import { type Contact, isRoom } from '@/core/session/contact'
import type { ConnectionState } from '@/core/session/sessionState'

const WITHOUT_LINE: Partial<Record<ConnectionState, string>> = {
  reconnecting: 'Переподключение…',
  connecting: 'Соединение…',
}

/** What stands under the name at the head of a chat. */
export function chatStatus(contact: Contact, name: string, saved: boolean, conn: ConnectionState): string {
  if (saved) return 'Заметки для себя'
  // Whatever was known of the others may be long over.
  if (conn !== 'online') return WITHOUT_LINE[conn] ?? 'Нет связи'
  if (isRoom(contact)) {
    const { subject, mucOccupants } = contact
    return subject && subject !== name ? subject : `${mucOccupants?.length ?? 0} в группе`
  }
  if (contact.chatState === 'composing') return 'печатает…'
  if (contact.chatState === 'paused') return 'набирал текст'
  return contact.resources?.length ? 'в сети' : 'не в сети'
}
