import { useChatScreen } from '@/chat/chatScreenStore'
import { awaitingTrust, closedFileIn, knownToWait, useClosedFiles } from '@/chat/composer/heldTexts'
import { heldForNewcomers } from '@/chat/drafts/heldForNewcomers'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { isPageCovered, onCoverChange } from '@/look/overlay/overlayStack'
import { isCurrentFileOwner, useFileOutbox } from '@/media/outbox/fileOutbox'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { tellInNotice } from '@/xmpp/notify/notificationPolicy'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { encryption, openNotifiedChat } from '@/xmpp/ports'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'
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

/** The last text to somebody that the user knows to wait for his word about devices; also while it is tried once more. */
const heldText = (chat: string): string | undefined =>
  [...knownToWait()].findLast(([id, to]) => to === chat && id in useTextOutbox.getState().phase)?.[0]

function onNews(listener: () => void): () => void {
  const stops = [
    useTextOutbox.subscribe(listener),
    useFileOutbox.subscribe(listener),
    heldForNewcomers.subscribe(listener),
    useClosedFiles.subscribe(listener),
    onCoverChange(listener),
    useSession.subscribe((now, before) => {
      if (now.contacts !== before.contacts || now.activeJid !== before.activeJid) listener()
    }),
  ]
  document.addEventListener('visibilitychange', listener)
  return () => {
    document.removeEventListener('visibilitychange', listener)
    stops.forEach((stop) => stop())
  }
}

const isSeen = (chat: string): boolean => {
  const { jid, activeJid } = useSession.getState()
  return !document.hidden && isChatOnScreen(jid, chat, activeJid)
}

/** Whoever writes and leaves hears it once when the text waits for him alone. In the chat he is asked. */
export function tellUnasked(): void {
  let told: readonly string[] = []
  let stuck = useTextOutbox.getState().stuck
  const standing = new Set<string>()

  function tell(chat: string, words: string, waits: () => boolean, check = () => openNotifiedChat(chat)): void {
    if (standing.has(chat)) return
    const news = `${chatName(chat)}${words}.`
    if (document.hidden) return tellInNotice(chat, news)
    showToast(news, {
      until(end) {
        standing.add(chat)
        const stop = onNews(() => (isSeen(chat) || !waits()) && end())
        return () => {
          standing.delete(chat)
          stop()
        }
      },
      action: { label: 'Проверить', onClick: check },
    })
  }

  function tellOfGroups(): void {
    const waiting = unaskedGroups()
    const news = waiting.filter((room) => !told.includes(room) && !isSeen(room))
    told = [...told.filter((room) => waiting.includes(room)), ...news]
    for (const room of news) {
      // Nothing waits in a pocket: it has left for those who may read it.
      const hasLeft = room in heldForNewcomers.getState() && !awaitsReview(room)
      const words = hasLeft
        ? ': новые участники вас пока не читают. Подтвердите их'
        : ': подтвердите участников, и ваше сообщение уйдёт'
      tell(room, words, () => unaskedGroups().includes(room))
    }
  }

  function tellOfPeople(): void {
    const before = stuck
    stuck = useTextOutbox.getState().stuck
    const news = Object.entries(awaitingTrust()).filter(([id, chat]) => !knownToWait().has(id) && !isSeen(chat))
    for (const [id, chat] of news) knownToWait().set(id, chat)
    for (const chat of new Set(news.map(([, to]) => to))) {
      const hasCome = before[chat] === 'reader'
      const words = hasCome ? ' уже здесь. Сверьте отпечаток' : ': подтвердите устройства'
      tell(
        chat,
        `${words}, и ваше сообщение уйдёт`,
        () => heldText(chat) !== undefined,
        () => {
          const id = heldText(chat)
          openNotifiedChat(chat)
          openOmemoDevices(chat, id ? findOwnMessage(id, chat) : undefined)
        },
      )
    }
  }

  function tellOfFiles(): void {
    for (const chat of Object.keys(useClosedFiles.getState())) {
      const file = closedFileIn(chat)
      if (!file || knownToWait().has(file) || isSeen(chat)) continue
      knownToWait().set(file, chat)
      const isClosed = () => closedFileIn(chat) !== undefined
      tell(chat, ': подтвердите новое устройство, и ваш файл там откроется', isClosed, () => {
        openNotifiedChat(chat)
        openOmemoDevices(chat)
      })
    }
  }

  // Nobody answers a question in his pocket.
  document.addEventListener('visibilitychange', () => {
    const asked = document.hidden && useChatScreen.getState().devicesRequest?.peerJid
    for (const [id, chat] of knownToWait()) if (chat === asked) knownToWait().delete(id)
  })
  onNews(() => {
    if (isPageCovered() && !document.hidden) return // perhaps by the very question
    if (!encryption.canEncrypt()) return // another tab asks
    tellOfGroups()
    tellOfPeople()
    tellOfFiles()
  })
}
