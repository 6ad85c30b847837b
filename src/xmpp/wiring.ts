import { accountReset, signOutSteps } from '@/core/account/accountReset'
import {
  areKeysElsewhere,
  dropQueuedChat as dropChatSlot,
  dropQueuedText as dropTextSlot,
  isCatchingUp,
  leaveMuc as leaveMucSlot,
  leavesAgain,
  removeBookmark as removeBookmarkSlot,
} from '@/core/ports'
import { isRoomJid } from '@/core/session/contactOf'
import { isDirectGapOpen } from '@/xmpp/archive/historyGaps'
import { isRoomCatchingUp } from '@/xmpp/archive/roomCatchUp'
import { keysPlace } from '@/xmpp/client/keysElsewhere'
import { handleMdsEvent } from '@/xmpp/markers/displayedSync'
import { useSession } from '@/core/session/sessionStore'
import { closeChatNotifications, closeReadNotices } from '@/xmpp/notify/notificationPolicy'
import { activeTextOutbox, dropQueuedChat, dropQueuedText } from '@/xmpp/outbox/textOutbox'
import { eventTakers, waitingFiles } from '@/xmpp/ports'
import { followBookmarks, removeBookmark } from '@/xmpp/rooms/bookmarks'
import { leaveMuc } from '@/xmpp/rooms/joinRoom'
import { forgetNames } from '@/xmpp/roster/keptNames'
import { revokeAllBlobUrls } from '@/xmpp/sending/sentPreviews'

/** Connects what the core and the session's lists ask of this folder. */
export function wireMessaging(): void {
  dropTextSlot.connect((id) => {
    dropQueuedText(id)
    waitingFiles.drop(id)
  })
  dropChatSlot.connect((peer, isLeft) => {
    dropQueuedChat(peer, isLeft)
    waitingFiles.dropChat(peer)
  })
  leavesAgain.connect((id) => activeTextOutbox()?.leavesAgain(id) === true)
  areKeysElsewhere.connect(() => keysPlace().elsewhere)
  isCatchingUp.connect((chat) => (isRoomJid(chat) ? isRoomCatchingUp(chat) : isDirectGapOpen(chat)))
  eventTakers.join(handleMdsEvent)
  eventTakers.join(followBookmarks)
  leaveMucSlot.connect(leaveMuc)
  removeBookmarkSlot.connect(removeBookmark)
  accountReset.join(revokeAllBlobUrls)
  accountReset.join(closeChatNotifications)
  useSession.subscribe((now, before) => {
    if (now.contacts !== before.contacts) closeReadNotices(now.contacts, before.contacts)
  })
  signOutSteps.join(forgetNames)
  window.addEventListener('storage', ({ key }) => useSession.getState().followDeletions(key))
}
