import { accountReset, signOutSteps } from '@/core/account/accountReset'
import { answerWithin } from '@/core/answerWithin'
import { afterStart } from '@/core/afterStart'
import { onAnnounced } from '@/core/appBus'
import { calmly } from '@/core/calmly'
import { bareJid, sameBareJid } from '@/core/jid'
import { formerContactHearers } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { uploadViaHttpSlot as historyUploadSlot } from '@/crypto/ports'
import { onOmemoRepairChange } from '@/crypto/manager/omemoManager'
import { loadAhead } from '@/look/controls/Late'
import { revokeMediaObjectUrls } from '@/media/download/decryptedMedia'
import {
  dropFileOf,
  dropFilesTo,
  dropSentElsewhere,
  flushFileOutbox,
  flushWhenEncryptionOpens,
  forgetOwnFiles,
} from '@/media/outbox/fileOutbox'
import { onGoneElsewhere, onLeftElsewhere } from '@/media/outbox/keptFiles'
import { showKeptFiles, showLostFiles, takeLeftFile } from '@/media/outbox/showKeptFiles'
import { retryVideoNote } from '@/media/outbox/videoNotes'
import { keepSeenBy, tellEndedLink } from '@/media/location/endedLink'
import { resetGeoSession, sayGeoGoodbye } from '@/media/location/geoLink'
import { handleGeoMessage } from '@/media/location/handleGeoMessage'
import { keepLastPlaces } from '@/media/location/keptPositions'
import { remindOwnDevices } from '@/media/location/liveSharing'
import { noteOwnPositions } from '@/media/location/ownDevices'
import { forgetViewers } from '@/media/location/placeChoice'
import { loadRecorder } from '@/media/recorder/loadRecorder'
import { sniffStickerType } from '@/media/stickers/stickerType'
import { abortAllTransfers, takeP2pFileMessage } from '@/media/transfer/transferDoor'
import { prepareEncryptedUpload } from '@/media/transport/attachmentCipher'
import { uploadViaHttpSlot } from '@/media/transport/httpUpload'
import { attachments, flushFileOutbox as flushFileOutboxSlot, messageTakers, waitingFiles } from '@/xmpp/ports'

/** A silent database holds nobody back. */
const FORGET_MS = 3000

/** Plugs attachments into the session and into encryption. */
export function wireMedia(): void {
  attachments.prepareUpload.connect(prepareEncryptedUpload)
  attachments.upload.connect(uploadViaHttpSlot)
  attachments.sniffStickerType.connect(sniffStickerType)
  historyUploadSlot.connect(uploadViaHttpSlot)
  flushFileOutboxSlot.connect(flushFileOutbox)
  waitingFiles.retryVideoNote.connect(retryVideoNote)
  waitingFiles.drop.connect((messageId) => void dropFileOf(messageId))
  waitingFiles.dropChat.connect(dropFilesTo)
  waitingFiles.takeOver.connect(() => showKeptFiles(bareJid(useSession.getState().jid)))
  onGoneElsewhere(dropSentElsewhere)
  onLeftElsewhere((messageId) => void takeLeftFile(messageId))
  useSession.subscribe(({ jid }, before) => {
    if (jid && !sameBareJid(jid, before.jid)) void showKeptFiles(bareJid(jid))
  })
  signOutSteps.join(() => answerWithin(FORGET_MS, forgetOwnFiles, undefined))
  onOmemoRepairChange(flushWhenEncryptionOpens)
  onOmemoRepairChange(() => void showLostFiles())
  const tryAgain = calmly(() => void flushFileOutbox()) // who can read a file may have changed
  onAnnounced('tremzor-room-recipients', tryAgain)
  onAnnounced('tremzor-omemo-device-list-changed', tryAgain)
  onAnnounced('tremzor-omemo-device-verified', tryAgain)
  messageTakers.join(noteOwnPositions(remindOwnDevices))
  messageTakers.join(handleGeoMessage)
  keepLastPlaces()
  keepSeenBy()
  onOmemoRepairChange(tellEndedLink)
  formerContactHearers.join(forgetViewers)
  signOutSteps.join(sayGeoGoodbye)
  accountReset.join(resetGeoSession)
  accountReset.join(abortAllTransfers)
  messageTakers.join(takeP2pFileMessage)
  accountReset.join(revokeMediaObjectUrls)
  afterStart.join(() => loadAhead(loadRecorder))
  afterStart.join(async () => (await import('@/media/transfer/pageSinks')).removeOldPrivateFiles())
}
