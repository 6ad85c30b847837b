import { isAuthenticatedControl, openControl } from '@/crypto/control/openControl'
import { sealControl } from '@/crypto/control/sealControl'
import { consumeDecryptWasSpent, decryptMessage, getDecryptFailHint } from '@/crypto/manager/decryptMessage'
import { encryptMessage } from '@/crypto/manager/encryptMessage'
import { getLastEncryptError } from '@/crypto/manager/encryptRefusal'
import { omemo } from '@/crypto/manager/managerState'
import { handlePubsubEvent, init, maybeAutoRepair, pauseAutomaticRepair } from '@/crypto/manager/omemoManager'
import { canEncrypt, isReady } from '@/crypto/manager/readiness'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { control, encryption, eventTakers, roomRecipients } from '@/xmpp/ports'

/** Plugs encryption into the session. */
export function wireEncryption(): void {
  encryption.init.connect(init)
  encryption.isReady.connect(isReady)
  encryption.getDeviceId.connect(() => omemo.deviceId)
  encryption.pauseAutomaticRepair.connect(pauseAutomaticRepair)
  encryption.canEncrypt.connect(canEncrypt)
  encryption.encryptMessage.connect(encryptMessage)
  encryption.getLastEncryptError.connect(getLastEncryptError)
  encryption.decryptMessage.connect(decryptMessage)
  encryption.consumeDecryptWasSpent.connect(consumeDecryptWasSpent)
  encryption.getDecryptFailHint.connect(getDecryptFailHint)
  encryption.maybeAutoRepair.connect(maybeAutoRepair)
  eventTakers.deviceLists.connect(handlePubsubEvent)

  control.seal.connect(sealControl)
  control.open.connect(openControl)
  control.isAuthenticated.connect(isAuthenticatedControl)

  roomRecipients.load.connect(loadRoomRecipients)
  roomRecipients.save.connect(saveRoomRecipients)
}
