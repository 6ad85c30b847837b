import type { DeleteRequest } from '@/chat/chatScreenStore'
import { chatName } from '@/core/chatprefs/chatName'
import { confirmAction } from '@/core/ask/confirm'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { cancelSignalQueue } from '@/crypto/signalmode/signalQueue'
import { endGeoLinkWith } from '@/media/location/geoLink'
import { removeBookmark } from '@/xmpp/rooms/bookmarks'
import { removeFromRoster } from '@/xmpp/roster/contactChanges'

const isStillSignedIn = (account: string | null) => sameBareJid(useSession.getState().jid, account)

/** Whether nothing waits any more that would be sent to the chat later. False too when the account changed. */
async function emptiedQueue(account: string | null, peer: string): Promise<boolean> {
  if (account && !(await cancelSignalQueue(bareJid(account), bareJid(peer)))) {
    showToast('Не удалось очистить защищённую очередь')
    return false
  }
  return isStillSignedIn(account)
}

export async function clearChatHistory(peer: string): Promise<void> {
  const account = useSession.getState().jid
  const question = `${chatName(peer)}\nОчистить переписку только на этом устройстве?`
  if (!(await confirmAction(question, 'Очистить', { danger: true }))) return
  if (isStillSignedIn(account) && (await emptiedQueue(account, peer))) useSession.getState().clearChat(peer)
}

/** Whether no device enters the group any more. Its bookmark would bring it back with the next connection. */
async function forgottenOnServer(account: string | null, room: string): Promise<boolean> {
  try {
    await removeBookmark(room)
    return isStillSignedIn(account)
  } catch {
    showToast('Чат не удалён. Проверьте связь.')
    return false
  }
}

/** Removes a chat here, and its person from the contacts when asked to. */
export async function deleteChat({ peer, room, unroster }: DeleteRequest): Promise<void> {
  const account = useSession.getState().jid
  if (!(await (room ? forgottenOnServer : emptiedQueue)(account, peer))) return
  await endGeoLinkWith(peer)
  if (!isStillSignedIn(account)) return
  if (!room && unroster && useSession.getState().conn === 'online')
    removeFromRoster(peer).catch((error: unknown) => {
      log.warn('roster', 'remove failed', { peer, error })
      showToast('Не удалось убрать из контактов')
    })
  useSession.getState().removeChatLocal(peer)
}
