import { log } from '@/core/log/logger'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { noteShellSeq, writeBrowserCopies } from './browserStores'
import { sealSnapshot } from './sealedSnapshot'
import { sameIdentity, snapshotSeq } from './snapshotFacts'

/*
 * Where the shell keeps the keys, the browser's copies only replace a lost file. Writing megabytes there blocks the
 * page, so it waits until keys and user are idle. Until then the shell's save number shows that the copies are
 * outdated.
 */

const REST_MS = 10_000
/** They take twice what the shell's file does, and something comes all day long. */
const AT_MOST_EVERY_MS = 10 * 60_000
const USER_INPUT = ['keydown', 'pointerdown', 'wheel']

const waiting = new Map<string, OmemoSnapshot>()
const identityInShell = new Map<string, OmemoSnapshot>()
let restTimer: ReturnType<typeof setTimeout> | undefined
let writtenAtRest = -Infinity
let writing = Promise.resolve()

export function noteShellIdentity(account: string, { identityKeyPair, deviceId }: OmemoSnapshot): void {
  identityInShell.set(account, { identityKeyPair, deviceId })
}

/** To be called once the shell has the snapshot, and before anything is sent with it. */
export async function keepSpareCopies(account: string, snapshot: OmemoSnapshot): Promise<void> {
  const before = identityInShell.get(account)
  noteShellIdentity(account, snapshot)
  waiting.set(account, snapshot)
  const toldBehind = noteShellSeq(account, snapshotSeq(snapshot))
  // A new identity can't wait: older copies don't contain it at all.
  if (!toldBehind || !before || !sameIdentity(before, snapshot)) return writeSpareCopies()
  for (const input of USER_INPUT) window.addEventListener(input, waitForRest, { capture: true, passive: true })
  waitForRest()
}

function waitForRest(): void {
  clearTimeout(restTimer)
  if (waiting.size === 0) return
  const pause = writtenAtRest + AT_MOST_EVERY_MS - performance.now()
  restTimer = setTimeout(
    () => {
      writtenAtRest = performance.now()
      void writeSpareCopies()
    },
    Math.max(REST_MS, pause),
  )
}

/** Writes what waits. Never fails: the shell has it all. */
export function writeSpareCopies(): Promise<void> {
  clearTimeout(restTimer)
  for (const [account, snapshot] of waiting)
    writing = writing
      .then(async () => {
        await writeBrowserCopies(account, await sealSnapshot(account, snapshot))
      })
      .catch((error: unknown) => log.warn('omemo', 'snapshot could not be sealed', { account, error }))
  waiting.clear()
  return writing
}
