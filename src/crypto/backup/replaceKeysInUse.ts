import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import type { NotesOutcome } from '@/crypto/backup/backupNotes'
import { type OpenedBackup, restoreBackup } from '@/crypto/backup/restoreBackup'
import { exportIdentitySnapshot } from '@/crypto/keys/identityBackup'
import { hasDeviceIdentity, writtenTo } from '@/crypto/keys/snapshotFacts'
import { forgetHydratedPins } from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import { pauseAutomaticRepair, reinit } from '@/crypto/manager/omemoManager'
import { removeOwnDeviceFromList } from '@/crypto/manager/ownDevices'
import { pinDeviceIdentity, setDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { archive } from '@/xmpp/ports'

/** Texts that came while no keys were open. */
export const readWhatCameMeanwhile = (): void => void archive.catchUpAgain().catch(() => {})

/**
 * Both are this very device. Texts of the keys that go must still open here, and a refusal of the lost computer that had
 * the restored ones would hide what is written with them.
 */
function trustOwnKeys(account: string, keys: OmemoSnapshot | null): void {
  if (!hasDeviceIdentity(keys)) return
  const { pubKey } = keys.identityKeyPair as { pubKey: string }
  if (pinDeviceIdentity(account, keys.deviceId, pubKey)) setDeviceTrust(account, keys.deviceId, 'verified')
}

/**
 * Nobody has its keys any more, but contacts would go on being asked to confirm it. If it has written, they must be: they
 * can confirm only what is on the list, and read none of its texts before.
 */
async function forgetReplacedDevice(account: string, replaced: OmemoSnapshot | null): Promise<void> {
  if (!hasDeviceIdentity(replaced) || replaced.deviceId === omemo.deviceId) return
  const { deviceId } = replaced
  const thisDevice = [deviceId, omemo.deviceId].map((id) => `${account}.${id}`)
  if (writtenTo(replaced).some((address) => !thisDevice.includes(address))) return
  await removeOwnDeviceFromList(deviceId).catch((error: unknown) =>
    log.warn('omemo', 'the replaced device stays on the list', error),
  )
}

/**
 * Restores a backup over keys that work now. Until encryption has started anew nothing is sent: it would go out under
 * the restored keys with the old device's number.
 */
export async function replaceKeysInUse(backup: OpenedBackup): Promise<NotesOutcome> {
  const account = useSession.getState().jid
  const restart = async () => {
    forgetHydratedPins()
    if (!account || !sameBareJid(useSession.getState().jid, account)) return
    await reinit(account)
    readWhatCameMeanwhile()
  }
  pauseAutomaticRepair()
  omemo.ready = false
  const replaced = await exportIdentitySnapshot(omemo.account).catch((error: unknown) => {
    log.warn('omemo', 'the keys that a backup replaces are not readable', error)
    return null
  })
  const notes = await restoreBackup(backup).catch(async (error: unknown) => {
    await restart().catch((failure: unknown) => log.warn('omemo', 'no restart after a failed restore', failure))
    throw error
  })
  for (const keys of [replaced, backup.identity]) trustOwnKeys(backup.account, keys)
  await restart()
  await forgetReplacedDevice(backup.account, replaced)
  return notes
}
