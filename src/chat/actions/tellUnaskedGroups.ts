import { heldForNewcomers } from '@/chat/drafts/heldForNewcomers'
import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { isCurrentFileOwner, useFileOutbox } from '@/media/outbox/fileOutbox'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { openNotifiedChat } from '@/xmpp/ports'
import { awaitsApproval } from '@/xmpp/sending/roomReaders'

/** The groups where a text waits for the user's word about who may read it: about newcomers, or about everybody there. */
function unaskedGroups(): string[] {
  const account = useSession.getState().jid ?? ''
  const texts = Object.entries(useTextOutbox.getState().stuck).flatMap(([chat, phase]) =>
    phase === 'reader' ? chat : [],
  )
  const files = useFileOutbox
    .getState()
    .files.flatMap(({ owner, to }) => (isCurrentFileOwner(owner) ? bareJid(to) : []))
  const unread = [...new Set([...texts, ...files])].filter((chat) => {
    const contact = contactOf(chat)
    return isRoom(contact) && contact?.mucJoined && awaitsApproval(account, chat)
  })
  return [...unread, ...Object.keys(heldForNewcomers.getState())]
}

function onNews(listener: () => void): () => void {
  const stops = [
    useTextOutbox.subscribe(listener),
    useFileOutbox.subscribe(listener),
    heldForNewcomers.subscribe(listener),
    useSession.subscribe((now, before) => {
      if (now.contacts !== before.contacts || now.activeJid !== before.activeJid) listener()
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

const isSeen = (room: string): boolean => {
  const { jid, activeJid } = useSession.getState()
  return isChatOnScreen(jid, room, activeJid)
}

/** Whoever founds a group, writes and leaves hears it once when the text waits for him alone. In the group he is asked. */
export function tellUnaskedGroups(): void {
  let told: readonly string[] = []
  onNews(() => {
    const waiting = unaskedGroups()
    const news = waiting.filter((room) => !told.includes(room) && !isSeen(room))
    told = [...told.filter((room) => waiting.includes(room)), ...news]
    for (const room of news)
      showToast(`${chatName(room)}: подтвердите участников, и ваше сообщение уйдёт.`, {
        until: (end) => onNews(() => (isSeen(room) || !unaskedGroups().includes(room)) && end()),
        action: { label: 'Проверить', onClick: () => openNotifiedChat(room) },
      })
  })
}
