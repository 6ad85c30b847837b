import { accountReset, signOutSteps } from '@/core/account/accountReset'
import {
  dropQueuedChat as dropChatSlot,
  dropQueuedText as dropTextSlot,
  leaveMuc as leaveMucSlot,
  removeBookmark as removeBookmarkSlot,
} from '@/core/ports'
import { catchUpArchive, catchUpArchiveIfStale } from '@/xmpp/archive/archiveCatchUp'
import { collectMamResult } from '@/xmpp/archive/archiveQuery'
import { readLastMessages } from '@/xmpp/archive/lastMessages'
import { readArchivesAgain } from '@/xmpp/archive/readAgain'
import { createLiveStanzaBuffer } from '@/xmpp/archive/startupBuffer'
import { applyPendingMdsWhenHistoryReady, handleMdsEvent, readMdsAtLogin } from '@/xmpp/markers/displayedSync'
import { closeChatNotifications } from '@/xmpp/notify/notificationPolicy'
import { dropQueuedChat, dropQueuedText } from '@/xmpp/outbox/textOutbox'
import {
  archive,
  displayedMarkers,
  eventTakers,
  handleChatMessage as handleChatMessageSlot,
  rooms,
  waitingFiles,
} from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { followBookmarks, loadBookmarksAndJoin, removeBookmark } from '@/xmpp/rooms/bookmarks'
import { leaveMuc } from '@/xmpp/rooms/joinRoom'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { resetMucSendReady } from '@/xmpp/rooms/roomState'
import { forgetNames } from '@/xmpp/roster/keptNames'
import { revokeAllBlobUrls } from '@/xmpp/sending/sentPreviews'

/** Connects what the session calls but other files of this folder do. */
export function wireMessaging(): void {
  dropTextSlot.connect((id) => {
    dropQueuedText(id)
    waitingFiles.drop(id)
  })
  dropChatSlot.connect((peer) => {
    dropQueuedChat(peer)
    waitingFiles.dropChat(peer)
  })
  handleChatMessageSlot.connect(handleChatMessage)
  eventTakers.join(handleMdsEvent)
  eventTakers.join(followBookmarks)
  displayedMarkers.applyPendingWhenHistoryReady.connect(applyPendingMdsWhenHistoryReady)
  displayedMarkers.readAtLogin.connect((stillWanted) => readMdsAtLogin(stillWanted).then(() => {}))
  rooms.handlePresence.connect(handleMucPresence)
  rooms.resetSendReady.connect(resetMucSendReady)
  rooms.loadBookmarksAndJoin.connect(loadBookmarksAndJoin)
  leaveMucSlot.connect(leaveMuc)
  removeBookmarkSlot.connect(removeBookmark)
  archive.createStartupBuffer.connect(createLiveStanzaBuffer)
  archive.collectResult.connect(collectMamResult)
  archive.catchUp.connect(catchUpArchive)
  archive.catchUpAgain.connect(readArchivesAgain)
  archive.catchUpIfStale.connect(catchUpArchiveIfStale)
  archive.readLastMessages.connect(readLastMessages)
  accountReset.join(revokeAllBlobUrls)
  accountReset.join(closeChatNotifications)
  signOutSteps.join(forgetNames)
}
