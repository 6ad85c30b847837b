import { isWorkerDead } from '@/crypto/keys/workerClient'
import { workerPing } from '@/crypto/keys/workerOperations'
import { omemo } from '@/crypto/manager/managerState'

/** The account's keys are loaded. */
export const isReady = (): boolean => omemo.ready

/** False for a moment when the crypto worker died. Asking restarts it: with sending held back, nothing else would. */
export function canEncrypt(): boolean {
  if (!omemo.ready) return false
  if (!isWorkerDead()) return true
  void workerPing()
  return false
}
