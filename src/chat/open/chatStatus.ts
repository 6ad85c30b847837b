import { type Contact, isRoom } from '@/core/session/contact'

/** What stands under the name at the head of a chat. */
export function chatStatus(contact: Contact, saved: boolean): string {
  if (saved) return 'Заметки для себя'
  if (isRoom(contact)) return contact.subject || `${contact.mucOccupants?.length ?? 0} в группе`
  if (contact.chatState === 'composing') return 'печатает…'
  if (contact.chatState === 'paused') return 'набирал текст'
  return contact.resources?.length ? 'в сети' : 'не в сети'
}
