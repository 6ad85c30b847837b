import { isWorkerDead } from '@/crypto/keys/workerClient'
import { workerPing } from '@/crypto/keys/workerOperations'
import { omemo } from '@/crypto/manager/managerState'

/** The account's keys are open. */
export const isReady = (): boolean => omemo.ready

/** False for a moment when the crypto worker died. Asking brings it back: nobody else would, with sending held back. */
export function canEncrypt(): boolean {
  if (!omemo.ready) return false
  if (!isWorkerDead()) return true
  void workerPing()
  return false
}
