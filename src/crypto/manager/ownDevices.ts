import { perAccount } from '@/core/account/perAccount'
import { conditionOf } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { workerGetPinnedIdentities, workerGetPublicBundle } from '@/crypto/keys/workerOperations'
import { fetchBundle, isBundleUnreadable } from '@/crypto/manager/bundles'
import {
  fetchDeviceList,
  isDeviceListUnreadable,
  isItemNotFound,
  knownDeviceIds,
  rememberDeviceIds,
  sameDevices,
} from '@/crypto/manager/deviceLists'
import { captureOperation, omemo, type OperationCapture } from '@/crypto/manager/managerState'
import {
  bundleElement,
  bundleNode,
  DEVICE_LIST_NODE,
  deviceListElement,
  itemContent,
  openKeyNodeRequest,
  publishKeyNode,
  readRequest,
} from '@/crypto/manager/pepNodes'
import { listDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { PublicBundle } from '@/crypto/worker/protocol'
import type { Element } from '@/xmpp/client/createXmppClient'

const PREKEY_REFRESH_MS = 2_000
const SELF_HEAL_PAUSE_MS = 30_000

async function publishDeviceList(ids: readonly number[], capture: OperationCapture): Promise<void> {
  capture.check()
  const list = deviceListElement(ids)
  if (capture.xmpp) await publishKeyNode(capture.xmpp, DEVICE_LIST_NODE, list, () => capture.check())
}

/**
 * Replaces the account's published device list. This device is always on it, and no other is removed unless it is named
 * in `provenDead`. False when the current list couldn't be read: then nothing is published.
 */
async function publishOwnDeviceList(
  ids: readonly number[],
  reason: string,
  { provenDead = [] }: { provenDead?: readonly number[] } = {},
): Promise<boolean> {
  const { account, deviceId } = omemo
  if (!account || deviceId === null) return false
  const capture = captureOperation()
  const current = await fetchDeviceList(account, { fresh: true })
  capture.check()
  if (isDeviceListUnreadable(account)) {
    log.warn('omemo', 'публикацию списка отменяем – сервер не ответил', { reason })
    return false
  }
  const next = [...new Set([...ids.filter((id) => Number.isFinite(id) && id > 0), deviceId])]
  const dropped = current.filter((id) => !next.includes(id) && !provenDead.includes(id))
  if (dropped.length > 0) {
    log.warn('omemo', 'вернули в список устройства, которых никто не признал мёртвыми', { reason, dropped })
    next.push(...dropped)
  }
  if (sameDevices(next, current)) {
    rememberDeviceIds(account, next)
    log.debug('omemo', 'список уже такой – публикацию пропускаем', { reason })
    return true
  }
  await publishDeviceList(next, capture)
  rememberDeviceIds(account, next)
  log.info('omemo', 'список устройств опубликован', { reason, было: current, стало: next })
  return true
}

/** Announces this device: first its keys, then its place on the list. */
export async function publishBundleAndDevices(): Promise<void> {
  const capture = captureOperation()
  if (!capture.xmpp) return
  const bundle = await publishBundle(capture)
  const listed = await autoPruneOwnDevices()
  capture.check()
  if (!listed && !(await publishOwnDeviceList([bundle.deviceId], 'анонс себя')))
    throw new Error('OMEMO_DEVICE_ANNOUNCEMENT_PENDING')
  log.info('omemo', 'published bundle+devices', {
    deviceId: bundle.deviceId,
    devices: knownDeviceIds(capture.account),
    preKeys: bundle.preKeys.length,
  })
  void openOwnNodes(capture)
}

/** Nodes that were made public in this run, or that can't be. */
const openedNodes = perAccount(() => new Set<string>())

/**
 * Makes the published keys readable for everybody. Older versions published them for contacts only, and an unchanged
 * list isn't published again. Each device does it for all: one that is switched off can't.
 */
async function openOwnNodes(capture: OperationCapture): Promise<void> {
  const opened = openedNodes()
  for (const node of [DEVICE_LIST_NODE, ...knownDeviceIds(capture.account).map(bundleNode)]) {
    if (opened.has(node) || !capture.isCurrent()) continue
    try {
      await capture.xmpp?.iqCaller.request(openKeyNodeRequest(node))
    } catch (error) {
      if (!conditionOf(error)) return // connection lost: the next one goes on
      if (!isItemNotFound(error)) log.warn('omemo', 'key node stays closed', { node, error })
    }
    opened.add(node)
  }
}

/** All keys in a bundle. Their ids aren't enough: whoever has the password can publish keys of his own under them. */
function keysIn(bundle: Element | undefined): string {
  const preKeys = bundle?.getChild('prekeys')?.getChildren('preKeyPublic') ?? []
  return [...(bundle?.getChildElements() ?? []), ...preKeys].map((key) => key.text().trim()).join()
}

/** Those on the server, so far as we know. */
let publishedKeys = ''

async function publishBundle(capture: OperationCapture, onlyIfChanged = false): Promise<PublicBundle> {
  const bundle = await workerGetPublicBundle(capture.account)
  capture.check()
  omemo.deviceId = bundle.deviceId
  const content = bundleElement(bundle)
  if (!onlyIfChanged || keysIn(content) !== publishedKeys) {
    const node = bundleNode(bundle.deviceId)
    if (capture.xmpp) await publishKeyNode(capture.xmpp, node, content, () => capture.check())
    publishedKeys = keysIn(content)
  }
  return bundle
}

/**
 * After a new connection: a server that was set back to an earlier day has forgotten this device, or offers prekeys that
 * were used since. Only what it lacks is published, as a phone connects fifty times a day and all contacts are told.
 */
export async function completeOwnKeys(): Promise<void> {
  const { account, deviceId } = omemo
  const capture = captureOperation()
  if (!capture.xmpp || deviceId === null) return
  const node = bundleNode(deviceId)
  const reply = await capture.xmpp.iqCaller.request(readRequest(account, node)).catch((error: unknown) => {
    if (!isItemNotFound(error)) throw error
    return undefined
  })
  capture.check()
  publishedKeys = keysIn(reply && itemContent(reply, 'bundle'))
  await publishBundle(capture, true)
  await publishOwnDeviceList([deviceId], 'новое подключение')
}

let refreshTimer: ReturnType<typeof setTimeout> | undefined

/**
 * A published one-time prekey was used. The next sender who picks it couldn't be read, so it must soon be replaced on
 * the server, once for a burst of messages. What a broken connection cuts off, `completeOwnKeys` makes up for.
 */
export function notePreKeyUsed(): void {
  refreshTimer ??= setTimeout(() => {
    refreshTimer = undefined
    const capture = captureOperation()
    if (!capture.xmpp || !omemo.online) return
    publishBundle(capture, true).catch((error: unknown) => log.warn('omemo', 'prekey refresh failed', error))
  }, PREKEY_REFRESH_MS)
}

/** Takes devices off the own list whose keys are gone, unless something still refers to them. */
async function autoPruneOwnDevices(): Promise<boolean> {
  const { account, deviceId } = omemo
  if (!account || deviceId === null) return false
  const capture = captureOperation()
  try {
    const listed = await fetchDeviceList(account, { fresh: true })
    capture.check()
    if (isDeviceListUnreadable(account)) return false
    const missing: number[] = []
    for (const id of listed.filter((other) => other !== deviceId)) {
      const bundle = await fetchBundle(account, id)
      capture.check()
      if (bundle) continue
      if (isBundleUnreadable(account, id)) log.info('omemo', 'bundle не прочитан – номер оставляем', { deviceId: id })
      else missing.push(id)
    }
    const pins = await workerGetPinnedIdentities(account, account)
    capture.check()
    const pinned = new Set([...pins, ...listDeviceTrust(account)].map((entry) => entry.deviceId))
    const dead = missing.filter((id) => !pinned.has(id))
    const kept = [...new Set([deviceId, ...listed.filter((id) => !dead.includes(id))])]
    if (dead.length === 0 && sameDevices(kept, listed)) {
      log.info('omemo', 'список устройств в порядке', { всего: listed.length })
      return true
    }
    const published = await publishOwnDeviceList(kept, 'авточистка мёртвых', { provenDead: dead })
    capture.check()
    log.info('omemo', 'почистили свой список устройств', { было: listed, оставили: kept, без_bundle: dead })
    return published
  } catch (error) {
    capture.check()
    log.warn('omemo', 'чистка списка устройств не удалась', error)
    return false
  }
}

const thisDevice = (): number => {
  if (!omemo.account || omemo.deviceId === null) throw new Error('OMEMO not ready')
  return omemo.deviceId
}

const listUnreadable = () => new Error('Список устройств не прочитался. Проверьте связь и повторите.')

/** Leaves this device alone on the own list. */
export async function purgeOtherOwnDevices(): Promise<{ kept: number; removed: number[] }> {
  const kept = thisDevice()
  const capture = captureOperation()
  const listed = await fetchDeviceList(capture.account, { fresh: true })
  capture.check()
  const removed = listed.filter((id) => id !== kept)
  if (!(await publishOwnDeviceList([kept], 'purge (кнопка)', { provenDead: removed }))) throw listUnreadable()
  capture.check()
  await publishBundleAndDevices()
  capture.check()
  log.info('omemo', 'purged other own devices', { kept, removed })
  return { kept, removed }
}

export async function removeOwnDeviceFromList(deviceId: number): Promise<void> {
  if (deviceId === thisDevice()) throw new Error('Нельзя удалить это устройство из списка')
  const left = (await fetchDeviceList(omemo.account)).filter((id) => id !== deviceId)
  if (!(await publishOwnDeviceList(left, 'удалить устройство вручную', { provenDead: [deviceId] })))
    throw listUnreadable()
  log.info('omemo', 'removed own device from list', { deviceId, left })
}

let lastSelfHealAt = -Infinity
let healTimer: ReturnType<typeof setTimeout> | undefined

/** Another client published the own list without this device: nobody would write to it any more. */
export function healOwnList(pushed: readonly number[]): void {
  const { account, deviceId } = omemo
  if (deviceId === null || pushed.includes(deviceId)) return
  const pause = lastSelfHealAt + SELF_HEAL_PAUSE_MS - Date.now()
  if (pause > 0) {
    // Two programs that correct each other mustn't do it without end, but this device must come back.
    clearTimeout(healTimer)
    healTimer = setTimeout(() => {
      if (omemo.online && omemo.account === account) healOwnList(knownDeviceIds(account))
    }, pause)
    return
  }
  lastSelfHealAt = Date.now()
  log.warn('omemo', 'нас убрали из своего же списка – вписываемся обратно', { deviceId, list: pushed })
  publishOwnDeviceList([...pushed, deviceId], 'самолечение после чужой публикации').catch((error: unknown) =>
    log.warn('omemo', 'самолечение не удалось', error),
  )
}
