import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { wait } from '@/core/wait'
import type { NotesOutcome } from '@/crypto/backup/backupNotes'
import { type OpenedBackup, restoreBackup } from '@/crypto/backup/restoreBackup'
import { renewIdentity } from '@/crypto/keys/identityBackup'
import { forgetHydratedPins } from '@/crypto/manager/deviceLists'
import { finishRestore } from '@/crypto/manager/finishRestore'
import { omemo } from '@/crypto/manager/managerState'
import { pauseAutomaticRepair, reinit } from '@/crypto/manager/omemoManager'
import { resetMessageRecoveryOperations } from '@/crypto/recovery/messageRecovery'
import { forgetOpenRequests } from '@/crypto/recovery/recoveryState'
import { captureSession } from '@/xmpp/client/captureSession'
import { readArchivesAgain, readAwaited } from '@/xmpp/archive/readAgain'

/** Reads messages again that came while no keys were loaded, or other ones than these. */
export const readWhatCameMeanwhile = (): void =>
  void readArchivesAgain({ otherKeys: true })
    .then(readAwaited)
    .catch(() => {})

const FIRST_PAUSE_MS = 2000
const LONGEST_PAUSE_MS = 60_000

/** The keys are stored, and nobody need wait for a line on which the server answers too late: it is tried again. */
async function startWith(account: string, pause = FIRST_PAUSE_MS): Promise<void> {
  const { sameConnection } = captureSession() // each connection begins with it
  try {
    await reinit(account)
    readWhatCameMeanwhile()
  } catch (error) {
    log.warn('omemo', 'encryption not started yet', error)
    void wait(pause).then(async () => {
      if (sameConnection() && !omemo.ready) await startWith(account, Math.min(2 * pause, LONGEST_PAUSE_MS))
    })
  }
}

/**
 * Replaces keys that work now. Nothing is sent until encryption has started anew: it would go out under the new keys
 * with the old device id.
 */
async function replaceInUse<T>(replace: () => Promise<T>): Promise<T> {
  const account = useSession.getState().jid
  const restart = async () => {
    forgetHydratedPins()
    if (!account || !sameBareJid(useSession.getState().jid, account)) return
    await startWith(account)
  }
  pauseAutomaticRepair()
  omemo.ready = false
  const outcome = await replace().catch(async (error: unknown) => {
    await restart()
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
