import { canJoinCabinInvite } from '@/cabins/invites/joinableInvite'
import { cabinSession } from '@/cabins/ports'
import { userErrorText } from '@/core/errorText'
import { bareJid, conversationKey, sameBareJid } from '@/core/jid'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { loadPart } from '@/core/partMissing'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { openRooms, useShell } from '@/shell/main/shellStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

/** The message whose invitation is being followed. */
export const useJoiningInvite = observableStore<string | null>(() => null)

/** It may be withdrawn, deleted or too old by now. */
function isStillValid(message: ChatMessage, account: string): boolean {
  const { room, issuedAt } = message.cabinInvite!
  const identity = messageIdentity(message)
  const conversation = useSession.getState().messages[conversationKey(account, message.from)] ?? []
  return conversation.some(
    (other) =>
      messageIdentity(other) === identity &&
      other.cabinInvite?.room === room &&
      other.cabinInvite.issuedAt === issuedAt &&
      canJoinCabinInvite(other, account),
  )
}

async function isThere(room: string, isStillHere: () => boolean): Promise<boolean> {
  if (isCircleCabin(room) || cabinSession.snapshot().room === room) return true
  const exists = await mucRoomExists(room)
  if (isStillHere() && !exists)
    showToast(exists === false ? 'Этой каюты больше нет.' : 'Не удалось проверить каюту. Попробуйте ещё раз.')
  return exists === true
}

/** The button of an invitation in the open chat: goes into the cabin and shows it. */
export async function joinCabinFromInvite(message: ChatMessage): Promise<void> {
  const { cabinInvite, from } = message
  const { client, account, sameConnection } = captureSession()
  const isOnScreen = () => sameBareJid(useSession.getState().activeJid, from) && useShell.getState().screen === 'chats'
  if (useJoiningInvite.getState() || !cabinInvite || !account || !isOnScreen()) return
  const isStillHere = () => sameConnection() && useSession.getState().conn === 'online' && isOnScreen()
  if (!client || !isStillHere()) return showToast('Подключитесь к сети и снова нажмите «Войти в каюту».')
  if (!isStillValid(message, account)) return showToast('Приглашение больше не действует. Попросите прислать новое.')

  const room = bareJid(cabinInvite.room)
  cabinSession.unlockMusicContext()
  useJoiningInvite.setState(messageIdentity(message), true)
  try {
    if (!(await isThere(room, isStillHere)) || !isStillHere() || !isStillValid(message, account)) return
    const { cabinList } = await loadPart(import('@/cabins/list/cabinList'))
    const isIn = await cabinList.join(room)
    if (isIn && isStillHere() && cabinSession.snapshot().room === room) openRooms()
  } catch (error) {
    if (isStillHere()) showFailure(error, userErrorText(error, 'Не удалось войти в каюту'))
  } finally {
    useJoiningInvite.setState(null, true)
  }
}
