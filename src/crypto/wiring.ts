import { accountReset } from '@/core/account/accountReset'
import { onAnnounced } from '@/core/appBus'
import {
  connectPorts,
  forgetMessageRecoveryAuthorization as forgetAuthorizationSlot,
  retryPendingMucDecrypt as retrySlot,
} from '@/core/ports'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { noteRefusals } from '@/crypto/backup/refusalNote'
import { isAuthenticatedControl, openControl } from '@/crypto/control/openControl'
import { sealControl } from '@/crypto/control/sealControl'
import { areKeysFree } from '@/crypto/keys/browserLock'
import { saveWaitingKeys } from '@/crypto/keys/keyChanges'
import { areKeysUnsaved } from '@/crypto/keys/snapshotStores'
import { decryptMessage } from '@/crypto/manager/decryptMessage'
import { isDeviceListAnswered, knownDeviceIds } from '@/crypto/manager/deviceLists'
import { encryptMessage, prepareToSend } from '@/crypto/manager/encryptMessage'
import { renewAllowedSessions, renewConfirmedSessions } from '@/crypto/manager/renewAuthorSession'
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
import { chatCryptoMode } from '@/crypto/signalmode/chatMode'
import { parseSignalChatMessage } from '@/crypto/signalmode/signalParse'
import { flushAllSignalOutboxes, sendSignalModeText } from '@/crypto/signalmode/signalQueue'
import { signalShell } from '@/crypto/signalmode/signalShell'
import { handleTransferStanza } from '@/crypto/transfer/noticeDoor'
import { awaitsDecision, isRefusedWriting, isTrustedDevice } from '@/crypto/trust/deviceTrust'
import { forgetInRoom, meetInRoom, roomPeople } from '@/crypto/trust/roomPeople'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { noteDecision, readArchivesAgain, readAwaited } from '@/xmpp/archive/readAgain'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { control, encryption, eventTakers, recovery, roomRecipients, signalMode } from '@/xmpp/ports'

/** Plugs encryption into the session. */
export function wireEncryption(): void {
  connectPorts(encryption, {
    init,
    isReady,
    getDeviceId: () => omemo.deviceId,
    pauseAutomaticRepair,
    canEncrypt,
    encryptMessage,
    prepareToSend,
    areKeysUnsaved,
    areKeysFree,
    decryptMessage,
    openTogether,
    saveWaitingKeys,
    isRefusedWriting,
    awaitsDecision,
    isTrusted: isTrustedDevice,
    untrustedDevices: (jid) => knownDeviceIds(jid).filter((id) => !isTrustedDevice(jid, id)),
    hasNoDevices: (jid) => isDeviceListAnswered(jid) && knownDeviceIds(jid).length === 0,
    maybeAutoRepair,
  })
  retrySlot.connect(() => void retryPendingMucDecrypt().catch(() => {})) // fails when the login changed
  eventTakers.join(handlePubsubEvent)
  eventTakers.join(handleTransferStanza)

  connectPorts(control, {
    seal: sealControl,
    open: openControl,
    isAuthenticated: isAuthenticatedControl,
  })

  useSettings.subscribe((now, before) => now.omemoDeviceTrust !== before.omemoDeviceTrust && noteRefusals())
  // Messages of a device that waited for the user's decision may be readable now.
  const readWaiting = () => {
    noteDecision()
    void readArchivesAgain()
      .then(readAwaited)
      .catch(() => {}) // the next connection reads it
  }
  onAnnounced('tremzor-omemo-device-verified', readWaiting)
  onAnnounced('tremzor-omemo-device-refused', readWaiting)
  onAnnounced('tremzor-own-device-verified', readWaiting)
  onAnnounced('tremzor-omemo-device-verified', ({ peer }) => renewConfirmedSessions(peer))
  onAnnounced('tremzor-own-device-verified', () => renewConfirmedSessions(omemo.account))
  onAnnounced('tremzor-room-recipients', ({ room }) => renewAllowedSessions(room))
  onOmemoRepairChange(() => canEncrypt() && activeTextOutbox()?.resumeKeys())

  connectPorts(signalMode, {
    isAvailable: () => signalShell() !== undefined,
    chatCryptoMode,
    parseMessage: parseSignalChatMessage,
    sendText: (mode, peer, text, existingId) =>
      sendSignalModeText(mode, bareJid(useSession.getState().jid), peer, text, existingId),
    flushOutboxes: flushAllSignalOutboxes,
  })

  connectPorts(recovery, {
    keysReplaced: getMessageRecoveryGeneration,
    request: requestMessageRecovery,
    answer: handleRecoveryRequest,
    accept: acceptRecoveryReplacement,
    isAuthorized: hasMessageRecoveryAuthorization,
    stateOf: getMessageRecoveryState,
    waitForHistory: waitForMessageRecoveryHistory,
  })
  accountReset.join(resetMessageRecoveryOperations)
  forgetAuthorizationSlot.connect(forgetMessageRecoveryAuthorization)

  connectPorts(roomRecipients, {
    load: loadRoomRecipients,
    save: saveRoomRecipients,
    everybody: (account, room) => [...roomPeople(account, room).keys()],
    meet: meetInRoom,
    forget: forgetInRoom,
  })
}
