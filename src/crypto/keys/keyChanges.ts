import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { commitWorkerDump, ensureWorkerAccount, isHydratedFor } from './accountKeys'
import { currentGeneration, keysRevision, runWorkerOperation } from './workerClient'

/*
 * Where keys lie once they are saved:
 *
 * |                      | With a shell        | In a browser alone                | Written                                 |
 * | -------------------- | ------------------- | --------------------------------- | --------------------------------------- |
 * | all that are in use  | in the shell's file | in its database and local storage | whole, before a changed one is used     |
 * | spare copies of them | in the browser      |                                   | every 10 min at most (`spareCopies.ts`) |
 * | those of old texts   |                     | in a database of their own        | a thousand at a time (`oldTextKeys.ts`) |
 */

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
  maySaveLater: boolean
}

const gatherings = new Map<string, Gathering>()

/** The keys of a year are two megabytes, and each friend on the map says every 15 s where he is. */
const SAVED_WITHIN_MS = 60_000
let savingLater: ReturnType<typeof setTimeout> | undefined
/** The worker that alone knows them: when it dies, they are lost. */
let waitingIn: number | undefined

function saveLater(owner: string): void {
  waitingIn ??= currentGeneration()
  savingLater ??= setTimeout(() => {
    savingLater = undefined
    runWorkerOperation(async () => {
      if (isHydratedFor(owner)) await saveNow(owner)
    }).catch((error: unknown) => log.warn('omemo', 'keys of what passes not saved', error))
  }, SAVED_WITHIN_MS)
}

async function saveNow(owner: string): Promise<void> {
  clearTimeout(savingLater)
  savingLater = undefined
  await commitWorkerDump(owner)
  if (waitingIn === currentGeneration()) waitingIn = undefined
}

/** Saves what may wait. Rejects when that fails, or something of it was lost since the last time. */
export const saveWaitingKeys = (account: string): Promise<void> =>
  withAccountKeys(account, async (owner) => {
    if (waitingIn === undefined) return
    if (waitingIn === currentGeneration()) return saveNow(owner) // they wait on if it fails
    waitingIn = undefined
    throw new Error('OMEMO keys that waited are lost')
  })

/**
 * Runs a change of the account's keys and answers once it is saved. Saving takes far longer than most changes, so those
 * that are asked for while the worker is busy run as one operation and are saved together; each fails on its own.
 * `maySaveLater`: a crash may undo it. It is saved with the next change that may not wait, or within a minute.
 */
export async function changeKeys<T>(
  account: string,
  change: () => Promise<T>,
  { maySaveLater = false } = {},
): Promise<T> {
  const owner = bareJid(account)
  const waiting = gatherings.get(owner)
  const gathering = waiting?.generation === currentGeneration() ? waiting : gather(owner)
  gathering.maySaveLater &&= maySaveLater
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
    if (keysRevision() === revision) return settled
    if (gathering.maySaveLater) saveLater(owner)
    else await saveNow(owner)
    return settled
  })
  outcomes.catch(close) // it never ran
  const gathering: Gathering = { generation: currentGeneration(), changes, outcomes, maySaveLater: true }
  gatherings.set(owner, gathering)
  return gathering
}
