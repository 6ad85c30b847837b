import { accountReset, signOutSteps } from '@/core/account/accountReset'
import { tellUnasked } from '@/chat/actions/tellUnasked'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { isPlainChatMode as plainModeOf } from '@/chat/composer/plainChatMode'
import { noteTriedFile } from '@/chat/composer/heldTexts'
import { loadHintProverbs } from '@/chat/composer/pickHintProverb'
import { clearAllChatDrafts } from '@/chat/drafts/chatDrafts'
import { clearPendingAttachments } from '@/chat/drafts/pendingAttachments'
import { holdForNewcomers } from '@/chat/drafts/heldForNewcomers'
import { answerLeaves } from '@/chat/drafts/replyDraft'
import { forgetSignalDrafts } from '@/chat/drafts/signalDrafts'
import { moveWallpapers } from '@/chat/menus/keptWallpapers'
import { loadRequestedDevices } from '@/chat/menus/ContactDevices'
import { afterStart } from '@/core/afterStart'
import { openHistoryReceive } from '@/crypto/ports'
import { loadAhead } from '@/look/controls/Late'
import { fileTried } from '@/media/outbox/fileOutbox'
import { isPlainChatMode } from '@/xmpp/ports'

/** Plugs the chat screens into the session. */
export function wireChats(): void {
  accountReset.join(clearPendingAttachments)
  accountReset.join(forgetSignalDrafts)
  signOutSteps.join(clearAllChatDrafts)
  isPlainChatMode.connect(plainModeOf)
  answerLeaves.subscribe(holdForNewcomers)
  fileTried.subscribe(noteTriedFile)
  tellUnasked()
  openHistoryReceive.connect(() => patchChatScreen({ historyMove: 'receive' }))
  afterStart.join(loadHintProverbs)
  afterStart.join(moveWallpapers)
  afterStart.join(() => loadAhead(loadRequestedDevices)) // also wanted offline
}
