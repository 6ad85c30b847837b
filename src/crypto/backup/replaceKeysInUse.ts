import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import type { NotesOutcome } from '@/crypto/backup/backupNotes'
import { type OpenedBackup, restoreBackup } from '@/crypto/backup/restoreBackup'
import { forgetHydratedPins } from '@/crypto/manager/deviceLists'
import { finishRestore } from '@/crypto/manager/finishRestore'
import { omemo } from '@/crypto/manager/managerState'
import { pauseAutomaticRepair, reinit } from '@/crypto/manager/omemoManager'
import { resetMessageRecoveryOperations } from '@/crypto/recovery/messageRecovery'
import { forgetOpenRequests } from '@/crypto/recovery/recoveryState'
import { archive } from '@/xmpp/ports'

/** Texts that came while no keys were open. */
export const readWhatCameMeanwhile = (): void => void archive.catchUpAgain().catch(() => {})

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
  const notes = await restoreBackup(backup).catch(async (error: unknown) => {
    await restart().catch((failure: unknown) => log.warn('omemo', 'no restart after a failed restore', failure))
    throw error
  })
  resetMessageRecoveryOperations()
  forgetOpenRequests(backup.account)
  await restart()
  await finishRestore()
  return notes
}
