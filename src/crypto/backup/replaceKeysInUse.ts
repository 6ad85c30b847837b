import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import type { NotesOutcome } from '@/crypto/backup/backupNotes'
import { type OpenedBackup, restoreBackup } from '@/crypto/backup/restoreBackup'
import { renewIdentity } from '@/crypto/keys/identityBackup'
import { forgetHydratedPins } from '@/crypto/manager/deviceLists'
import { finishRestore } from '@/crypto/manager/finishRestore'
import { omemo } from '@/crypto/manager/managerState'
import { pauseAutomaticRepair, reinit } from '@/crypto/manager/omemoManager'
import { resetMessageRecoveryOperations } from '@/crypto/recovery/messageRecovery'
import { forgetOpenRequests } from '@/crypto/recovery/recoveryState'
import { readArchivesAgain } from '@/xmpp/archive/readAgain'

/** Reads messages again that came while no keys were loaded, or other ones than these. */
export const readWhatCameMeanwhile = (): void => void readArchivesAgain({ otherKeys: true }).catch(() => {})

/**
 * Replaces keys that work now. Nothing is sent until encryption has started anew: it would go out under the new keys
 * with the old device id.
 */
async function replaceInUse<T>(replace: () => Promise<T>): Promise<T> {
  const account = useSession.getState().jid
  const restart = async () => {
    forgetHydratedPins()
    if (!account || !sameBareJid(useSession.getState().jid, account)) return
    await reinit(account)
    readWhatCameMeanwhile()
  }
  pauseAutomaticRepair()
  omemo.ready = false
  const outcome = await replace().catch(async (error: unknown) => {
    await restart().catch((failure: unknown) => log.warn('omemo', 'no restart after a failed restore', failure))
    throw error
  })
  resetMessageRecoveryOperations()
  forgetOpenRequests(omemo.account)
  await restart()
  await finishRestore()
  return outcome
}

export const replaceKeysInUse = (backup: OpenedBackup): Promise<NotesOutcome> =>
  replaceInUse(() => restoreBackup(backup))

/** Gives this device new keys, because another one goes on with those that it had. */
export const beginWithNewKeys = (): Promise<void> => replaceInUse(() => renewIdentity(omemo.account))
