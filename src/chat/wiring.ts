import { accountReset, signOutSteps } from '@/core/account/accountReset'
import { tellReaderCame } from '@/chat/actions/tellReaderCame'
import { isPlainChatMode as plainModeOf } from '@/chat/composer/plainChatMode'
import { loadHintProverbs } from '@/chat/composer/pickHintProverb'
import { claimChatDrafts, clearAllChatDrafts } from '@/chat/drafts/chatDrafts'
import { clearPendingAttachments } from '@/chat/drafts/pendingAttachments'
import { loadRequestedDevices } from '@/chat/menus/ContactDevices'
import { afterStart } from '@/core/afterStart'
import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { loadAhead } from '@/look/controls/Late'
import { readerCame } from '@/xmpp/outbox/appTextOutbox'
import { isPlainChatMode } from '@/xmpp/ports'

/** Plugs the chat screens into the session. */
export function wireChats(): void {
  accountReset.join(clearPendingAttachments)
  accountReset.join(clearAllChatDrafts)
  signOutSteps.join(clearAllChatDrafts)
  isPlainChatMode.connect(plainModeOf)
  readerCame.subscribe(tellReaderCame)
  afterStart.join(loadHintProverbs)
  afterStart.join(() => loadAhead(loadRequestedDevices)) // also wanted offline
  // Before any screen reads a draft: they subscribe later.
  useSession.subscribe(({ jid }, before) => {
    if (jid && !sameBareJid(jid, before.jid)) claimChatDrafts(jid)
  })
}
