import { perAccount } from '@/core/account/perAccount'
import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { signal } from '@/core/signal'
import { BackupGateTimeout, waitBackupChoice } from '@/crypto/backup/backupGate'
import { noteRefusals } from '@/crypto/backup/refusalNote'
import { resetWorker } from '@/crypto/keys/accountKeys'
import { snapshotHasIdentity } from '@/crypto/keys/snapshotFacts'
import { loadDurableSnapshot } from '@/crypto/keys/snapshotStores'
import { workerEnsureIdentity, workerPing } from '@/crypto/keys/workerOperations'
import { createAutoRepair, type RepairPhase, type RepairResult } from '@/crypto/manager/autoRepair'
import { fetchBundle } from '@/crypto/manager/bundles'
import {
  dropVerifiedRosters,
  forgetHydratedPins,
  hasNoDeviceYet,
  knownDeviceIds,
  takeDeviceListPush,
} from '@/crypto/manager/deviceLists'
import { finishRestore, trustOwnKeys } from '@/crypto/manager/finishRestore'
import { dropHeldStanzas } from '@/crypto/manager/heldGroupStanzas'
import { omemo } from '@/crypto/manager/managerState'
import { completeOwnKeys, healOwnList, publishBundleAndDevices } from '@/crypto/manager/ownDevices'
import { canEncrypt } from '@/crypto/manager/readiness'
import { dropRunningRepairs, repairPeer } from '@/crypto/manager/repairPeer'
import { openHistoryReceive } from '@/crypto/ports'
import { isTrustedDevice } from '@/crypto/trust/deviceTrust'
import { deviceRoster } from '@/crypto/trust/trustMap'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

const REPUBLISH_MS = 2_500
const ANNOUNCE_PAUSE_MS = 60_000

const repairListeners = signal()

/** Tells when a repair begins, ends or waits, and when encryption becomes ready. */
export const onOmemoRepairChange = repairListeners.subscribe

function notifyRepairListeners(): void {
  repairListeners.tell()
}

const autoRepair = createAutoRepair({
  available: () => omemo.online && canEncrypt() && getXmpp() !== null,
  repair: repairPeer,
  changed: notifyRepairListeners,
})

/**
 * Repairs the sessions with somebody whose message couldn't be decrypted, or with one's own other devices. Null when no
 * repair starts now.
 */
export function maybeAutoRepair(jid: string, options?: { existing?: boolean }): Promise<RepairResult | null> {
  const peer = bareJid(jid)
  return peer ? autoRepair.request(peer, options) : Promise.resolve(null)
}

export const getRepairPhase = (jid: string): RepairPhase => autoRepair.phase(bareJid(jid))

/** The running or finished start for the current account, and the repair epoch that it belongs to. */
let initialization: { epoch: number; done: Promise<void> } | null = null
let republishTimer: ReturnType<typeof setTimeout> | undefined

const comeOnline = () => {
  omemo.online = true
  autoRepair.resume()
  noteRefusals()
}

/**
 * Loads the account's keys and announces this device. Called at every connection; a finished start isn't repeated.
 * Rejects when the keys can't be loaded: nothing is sent unencrypted instead.
 */
export function init(jid: string): Promise<void> {
  const account = bareJid(jid)
  if (account !== omemo.account) {
    pauseAutomaticRepair({ forget: true })
    dropHeldStanzas()
    omemo.account = account
    omemo.deviceId = null
  }
  if (initialization && (omemo.ready || initialization.epoch === omemo.repairEpoch)) {
    if (omemo.ready) {
      comeOnline()
      completeOwnKeys().catch((error: unknown) => log.warn('omemo', 'own keys not compared', error))
      void finishRestore()
    }
    return initialization.done
  }
  omemo.ready = false
  const started = { epoch: omemo.repairEpoch, done: start(account, omemo.repairEpoch) }
  initialization = started
  started.done.catch(() => {
    if (initialization !== started) return
    initialization = null
    omemo.ready = false
  })
  return started.done
}

async function start(account: string, epoch: number): Promise<void> {
  const check = () => {
    if (omemo.account !== account || omemo.repairEpoch !== epoch)
      throw new Error('Encryption initialization was superseded')
  }
  // Checked now: the server may push the list while the keys are loading, which fills the roster.
  firstMeeting().ownList ??= deviceRoster(account) === undefined
  log.marker('OMEMO_WORKER_INIT')
  const alive = await workerPing()
  check()
  if (!alive) {
    log.error('omemo', 'worker ping failed')
    throw new Error('OMEMO worker unavailable')
  }
  const snapshot = await loadDurableSnapshot(account)
  check()
  if (!snapshotHasIdentity(snapshot)) {
    const isFirst = await hasNoDeviceYet(account)
    check()
    await askForKeys(account, isFirst)
  }
  check()
  const { deviceId, registrationId } = await workerEnsureIdentity(account)
  check()
  omemo.deviceId = deviceId
  trustOwnKeys(account, deviceId)
  log.info('omemo', 'identity ready', { deviceId, registrationId })
  await publishBundleAndDevices()
  check()
  omemo.ready = true
  if (firstMeeting().ownList)
    tellOtherDevices(account, deviceId).catch((error: unknown) => log.warn('omemo', 'other devices not told', error))
  comeOnline()
  void finishRestore()
  notifyRepairListeners()
  log.marker('OMEMO_READY', { deviceId })

  clearTimeout(republishTimer)
  republishTimer = setTimeout(() => {
    if (omemo.account !== account) return
    publishBundleAndDevices().catch((error: unknown) => log.warn('omemo', 'delayed re-publish failed', error))
  }, REPUBLISH_MS)
}

/** Whether this device sees the account's device list for the first time. */
const firstMeeting = perAccount((): { ownList?: boolean } => ({}))

/**
 * Warns of the other devices on the account's list. The first list is trusted as it is: a foreign device on it reads
 * everything, and only the user can tell it from his own.
 */
async function tellOtherDevices(account: string, thisDevice: number): Promise<void> {
  // After a restored backup only known devices count: the others can read nothing before they are confirmed.
  const others = knownDeviceIds(account).filter((id) => id !== thisDevice && isTrustedDevice(account, id))
  const bundles = await Promise.all(others.map((id) => fetchBundle(account, id)))
  const count = bundles.filter((bundle) => bundle !== null).length
  if (omemo.account !== account) return
  firstMeeting().ownList = false
  if (count === 0) return
  showToast(
    `Вы вошли ещё на одном устройстве. Всего их теперь ${count + 1}. Если какое-то не ваше, уберите его в «Паспорт → Параметры → Шифрование» и попросите того, кто ведёт пространство, сменить пароль.`,
    { sticky: true, patient: true, action: { label: 'Получить историю', onClick: openHistoryReceive } },
  )
}

/** With new keys no old message can be decrypted here, so the user decides about them. */
async function askForKeys(account: string, isFirstDevice: boolean): Promise<void> {
  try {
    const choice = await waitBackupChoice(account, isFirstDevice)
    log.info('omemo', 'backup gate', { choice, account })
  } catch (error) {
    if (!(error instanceof BackupGateTimeout)) throw error
    log.warn('omemo', 'развилка восстановления осталась без ответа', { account })
    throw new Error('Не выбрано, восстановить переписку или это новое устройство', { cause: error })
  }
}

/** Starts again with the stored keys, whose sessions haven't been repaired yet. */
export function reinit(jid: string): Promise<void> {
  pauseAutomaticRepair()
  autoRepair.reset()
  initialization = null
  omemo.ready = false
  void resetWorker()
  return init(jid)
}

/** The connection is lost. `forget`: the account ends too, and nothing that still runs may go on under the next one. */
export function pauseAutomaticRepair({ forget = false }: { forget?: boolean } = {}): void {
  omemo.online = false
  omemo.repairEpoch += 1
  dropRunningRepairs()
  dropVerifiedRosters()
  if (!forget) return autoRepair.pause()
  clearTimeout(republishTimer)
  omemo.receiveEpoch += 1
  autoRepair.reset()
  forgetHydratedPins()
  initialization = null
  omemo.ready = false
  void resetWorker()
}

/** Encryption can't be switched off; switching it on starts it anew. */
export async function setEnabled(enabled: boolean): Promise<{ ok: boolean; message?: string }> {
  if (!enabled) return { ok: false, message: 'Сквозное шифрование всегда включено.' }
  log.info('omemo', 'setEnabled', { enabled })
  try {
    await reinit(omemo.account || bareJid(getLocalJid()))
    return { ok: true }
  } catch (error) {
    log.error('omemo', 'enable failed', error)
    return { ok: false, message: errorText(error) }
  }
}

let lastAnnounce = -Infinity

/** Publishes this device again, at most once a minute. Throws with a text for the user. */
export async function forceAnnounce(): Promise<void> {
  if (Date.now() - lastAnnounce < ANNOUNCE_PAUSE_MS) return
  try {
    if (!omemo.online) throw new Error('no connection')
    await publishBundleAndDevices()
    lastAnnounce = Date.now()
    log.marker('OMEMO_FORCE_ANNOUNCE', { deviceId: omemo.deviceId })
  } catch (error) {
    log.warn('omemo', 'forceAnnounce failed', error)
    throw new Error('Ключи не опубликованы. Проверьте связь и повторите.')
  }
}

/** Takes the pushes of changed device lists. */
export function handlePubsubEvent(stanza: Element): boolean {
  const push = takeDeviceListPush(stanza)
  if (push?.ids && push.publisher === omemo.account) healOwnList(push.ids)
  return push !== null
}
