import { expect, test } from 'vitest'
import { resetDeadWorker, resetWorker } from '@/crypto/keys/accountKeys'
import { currentGeneration, killWorker } from '@/crypto/keys/workerClient'

test('an operation that fails because a restore ended its worker leaves the next one to the restore', async () => {
  await resetWorker()
  const restoring = currentGeneration()
  resetDeadWorker()
  expect(currentGeneration()).toBe(restoring)
  killWorker(new Error('no answer'))
  const died = currentGeneration()
  resetDeadWorker()
  expect(currentGeneration()).toBeGreaterThan(died)
})
