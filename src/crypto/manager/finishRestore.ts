import { log } from '@/core/log/logger'
import { rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { ownTextsKnownSince, unfinishedRestore } from '@/crypto/keys/accountKeys'
import type { RestoreNote } from '@/crypto/keys/restoreNote'
import { workerRestoreDone } from '@/crypto/keys/workerOperations'
import { knownDeviceIds } from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import { removeOwnDeviceFromList } from '@/crypto/manager/ownDevices'
import { repairPeer } from '@/crypto/manager/repairPeer'
import { pinDeviceIdentity, refusedAt, setDeviceTrust } from '@/crypto/trust/deviceTrust'
import { untilRosterLoaded } from '@/xmpp/roster/knownPeople'

/*
 * What is left to do after a backup's keys are stored. The browser can die in between, or be offline: the note about it
 * stays with the keys, and each start and each new connection goes on with what is left.
 */

/**
 * This device owned all of these keys, so they are trusted: messages sent with replaced ones must still be readable
 * here. A lost computer with the restored keys may have been refused, which would hide what this device writes with
 * them now.
 */
export function trustOwnKeys(account: string, thisDevice: number): void {
  const note = unfinishedRestore(account)
  if (!note?.replaced.length) return
  for (const { pubKey, deviceId = thisDevice } of [{ pubKey: note.pubKey, deviceId: thisDevice }, ...note.replaced]) {
    const decidedSince = (refusedAt(account, deviceId) ?? 0) > (ownTextsKnownSince(account) ?? 0)
    if (!decidedSince && pinDeviceIdentity(account, deviceId, pubKey)) setDeviceTrust(account, deviceId, 'verified')
  }
}

let running: { account: string; epoch: number; finished: Promise<void> } | undefined

/** Never rejects. */
export function finishRestore(): Promise<void> {
  const { account, repairEpoch: epoch } = omemo
  if (running?.account === account && running.epoch === epoch) return running.finished
  const note = unfinishedRestore(account)
  if (!note) return Promise.resolve()
  const finished = finish(account, note).catch((error: unknown) => log.warn('omemo', 'restore not finished yet', error))
  running = { account, epoch, finished }
  return finished
}

/** Few people have more friends. Each takes five answers of the server, and 8 kB. */
const GREETED = 20

/**
 * Friends go on in sessions that the backup doesn't know. A text that can't be opened is asked for again, but what they
 * delete or edit first would never arrive. Nobody waits for this; a connection that breaks begins it anew.
 */
async function greetFriends(account: string): Promise<void> {
  const { repairEpoch } = omemo
  await untilRosterLoaded()
  const friends = rosterPeople(useSession.getState()).filter(({ subscription }) => subscription === 'both')
  const latestFirst = friends.toSorted((a, b) => (b.lastTs ?? 0) - (a.lastTs ?? 0))
  for (const { jid } of latestFirst.slice(0, GREETED)) if (omemo.repairEpoch === repairEpoch) await repairPeer(jid)
  if (omemo.repairEpoch === repairEpoch) await workerRestoreDone(account)
}

async function finish(account: string, { replaced, fromFile }: RestoreNote): Promise<void> {
  // Otherwise contacts would still be asked to confirm keys that nobody has any more.
  for (const { deviceId, stays } of replaced)
    if (deviceId !== undefined && deviceId !== omemo.deviceId && !stays)
      if (knownDeviceIds(account).includes(deviceId)) await removeOwnDeviceFromList(deviceId)
  // The other devices still encrypt for the sessions of the lost keys: this device couldn't read any of it.
  const { ok, message } = await repairPeer(account)
  const isNew = !fromFile && replaced.length > 0 // nobody has sessions with these keys yet
  if (!ok) log.info('omemo', 'own devices not greeted yet', { message })
  else if (isNew) await workerRestoreDone(account)
  else void greetFriends(account).catch((error: unknown) => log.warn('omemo', 'friends not greeted yet', error))
}
