import { accountReset } from '@/core/account/accountReset'
import { onAnnounced } from '@/core/appBus'
import {
  forgetMessageRecoveryAuthorization as forgetAuthorizationSlot,
  retryPendingMucDecrypt as retrySlot,
} from '@/core/ports'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { noteRefusals } from '@/crypto/backup/refusalNote'
import { isAuthenticatedControl, openControl } from '@/crypto/control/openControl'
import { sealControl } from '@/crypto/control/sealControl'
import { areKeysUnsaved } from '@/crypto/keys/snapshotStores'
import { consumeDecryptWasSpent, decryptMessage, getDecryptFailHint } from '@/crypto/manager/decryptMessage'
import { encryptMessage, prepareToSend } from '@/crypto/manager/encryptMessage'
import { greetAllowed } from '@/crypto/manager/greetAuthor'
import { retryPendingMucDecrypt } from '@/crypto/manager/heldGroupStanzas'
import { omemo } from '@/crypto/manager/managerState'
import {
  handlePubsubEvent,
  init,
  maybeAutoRepair,
  onOmemoRepairChange,
  pauseAutomaticRepair,
} from '@/crypto/manager/omemoManager'
import { openTogether } from '@/crypto/manager/openTogether'
import { canEncrypt, isReady } from '@/crypto/manager/readiness'
import { forgetMessageRecoveryAuthorization } from '@/crypto/recovery/authorizations'
import {
  acceptRecoveryReplacement,
  getMessageRecoveryGeneration,
  handleRecoveryRequest,
  requestMessageRecovery,
  resetMessageRecoveryOperations,
  waitForMessageRecoveryHistory,
} from '@/crypto/recovery/messageRecovery'
import { getMessageRecoveryState, hasMessageRecoveryAuthorization } from '@/crypto/recovery/recoveryState'
import { chatCryptoMode } from '@/crypto/signalmode/dialogMode'
import { parseSignalChatMessage } from '@/crypto/signalmode/signalParse'
import { flushAllSignalOutboxes, sendSignalModeText } from '@/crypto/signalmode/signalQueue'
import { signalShell } from '@/crypto/signalmode/signalShell'
import { handleTransferStanza } from '@/crypto/transfer/noticeDoor'
import { isRefusedWriting, isTrustedDevice } from '@/crypto/trust/deviceTrust'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { readArchivesAgain } from '@/xmpp/archive/readAgain'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { control, encryption, eventTakers, recovery, roomRecipients, signalMode } from '@/xmpp/ports'

/** Plugs encryption into the session. */
export function wireEncryption(): void {
  encryption.init.connect(init)
  encryption.isReady.connect(isReady)
  encryption.getDeviceId.connect(() => omemo.deviceId)
  encryption.pauseAutomaticRepair.connect(pauseAutomaticRepair)
  encryption.canEncrypt.connect(canEncrypt)
  encryption.encryptMessage.connect(encryptMessage)
  encryption.prepareToSend.connect(prepareToSend)
  encryption.areKeysUnsaved.connect(areKeysUnsaved)
  encryption.decryptMessage.connect(decryptMessage)
  encryption.openTogether.connect(openTogether)
  encryption.consumeDecryptWasSpent.connect(consumeDecryptWasSpent)
  encryption.getDecryptFailHint.connect(getDecryptFailHint)
  encryption.isRefusedWriting.connect(isRefusedWriting)
  encryption.isTrusted.connect(isTrustedDevice)
  encryption.maybeAutoRepair.connect(maybeAutoRepair)
  retrySlot.connect(() => void retryPendingMucDecrypt().catch(() => {})) // the login changed
  eventTakers.join(handlePubsubEvent)
  eventTakers.join(handleTransferStanza)

  control.seal.connect(sealControl)
  control.open.connect(openControl)
  control.isAuthenticated.connect(isAuthenticatedControl)

  // Texts of a device that waited for the user's word may be readable now.
  useSettings.subscribe((now, before) => now.omemoDeviceTrust !== before.omemoDeviceTrust && noteRefusals())
  onAnnounced('tremzor-omemo-device-verified', () => void readArchivesAgain().catch(() => {}))
  onAnnounced('tremzor-room-recipients', ({ room }) => greetAllowed(room))
  onOmemoRepairChange(() => canEncrypt() && activeTextOutbox()?.resumeKeys())

  signalMode.isAvailable.connect(() => signalShell() !== undefined)
  signalMode.chatCryptoMode.connect(chatCryptoMode)
  signalMode.parseMessage.connect(parseSignalChatMessage)
  signalMode.sendText.connect((mode, peer, text, existingId) =>
    sendSignalModeText(mode, bareJid(useSession.getState().jid), peer, text, existingId),
  )
  signalMode.flushOutboxes.connect(flushAllSignalOutboxes)

  recovery.getGeneration.connect(getMessageRecoveryGeneration)
  recovery.request.connect(requestMessageRecovery)
  recovery.answer.connect(handleRecoveryRequest)
  recovery.accept.connect(acceptRecoveryReplacement)
  recovery.isAuthorized.connect(hasMessageRecoveryAuthorization)
  recovery.stateOf.connect(getMessageRecoveryState)
  recovery.waitForHistory.connect(waitForMessageRecoveryHistory)
  accountReset.join(resetMessageRecoveryOperations)
  forgetAuthorizationSlot.connect(forgetMessageRecoveryAuthorization)

  roomRecipients.load.connect(loadRoomRecipients)
  roomRecipients.save.connect(saveRoomRecipients)
}
