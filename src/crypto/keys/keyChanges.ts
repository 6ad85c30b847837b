import { bareJid } from '@/core/jid'
import { commitWorkerDump, ensureWorkerAccount } from './accountKeys'
import { currentGeneration, keysRevision, runWorkerOperation } from './workerClient'

/** Runs an operation with the account's keys in the worker. */
export function withAccountKeys<T>(account: string, operation: (account: string) => Promise<T>): Promise<T> {
  const owner = bareJid(account)
  return runWorkerOperation(async () => {
    await ensureWorkerAccount(owner)
    return operation(owner)
  })
}

/** Changes that wait to run as one operation. */
interface Gathering {
  generation: number
  changes: (() => Promise<unknown>)[]
  outcomes: Promise<PromiseSettledResult<unknown>[]>
}

const gatherings = new Map<string, Gathering>()

/**
 * Runs a change of the account's keys and answers once it is saved. Saving takes far longer than most changes, so those
 * that are asked for while the worker is busy run as one operation and are saved together; each fails on its own.
 */
export async function changeKeys<T>(account: string, change: () => Promise<T>): Promise<T> {
  const owner = bareJid(account)
  const waiting = gatherings.get(owner)
  const gathering = waiting?.generation === currentGeneration() ? waiting : gather(owner)
  const place = gathering.changes.push(change) - 1
  const outcome = (await gathering.outcomes)[place]!
  if (outcome.status === 'rejected') throw outcome.reason
  return outcome.value as T
}

function gather(owner: string): Gathering {
  const changes: Gathering['changes'] = []
  const close = () => {
    if (gatherings.get(owner) === gathering) gatherings.delete(owner)
  }
  const outcomes = withAccountKeys(owner, async () => {
    close()
    const revision = keysRevision()
    const settled: PromiseSettledResult<unknown>[] = []
    for (const change of changes) settled.push(...(await Promise.allSettled([change()])))
    if (keysRevision() !== revision) await commitWorkerDump(owner)
    return settled
  })
  outcomes.catch(close) // it never ran
  const gathering = { generation: currentGeneration(), changes, outcomes }
  gatherings.set(owner, gathering)
  return gathering
}
