import { fromBase64 } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { resetDeadWorker } from '@/crypto/keys/accountKeys'
import { workerBatch, workerGetPinnedIdentities } from '@/crypto/keys/workerOperations'
import { isDeadDevice } from '@/crypto/manager/bundles'
import { fetchDeviceList, getOwnDirectRoster, isDeviceListAnswered } from '@/crypto/manager/deviceLists'
import { companionElements, encryptedElement } from '@/crypto/manager/encryptedElement'
import { DeviceListOutdated, EncryptRefused, OmemoRecipientTrustRequired } from '@/crypto/manager/encryptRefusal'
import { captureOperation, deviceKey, omemo, type OperationCapture } from '@/crypto/manager/managerState'
import { canEncrypt } from '@/crypto/manager/readiness'
import {
  type Audience,
  audienceOf,
  chooseRecipients,
  demandReached,
  type SealOptions,
} from '@/crypto/manager/recipients'
import { ensureSession } from '@/crypto/manager/sessions'
import {
  demandStillVerified,
  verifiedBundles,
  type VerifiedRecipients,
  verifyRecipients,
} from '@/crypto/manager/verifiedRecipients'
import { wrapKeys } from '@/crypto/manager/wrapKeys'
import { payloadCacheAddress, payloadTexts, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import { fingerprintOfIdentityKey } from '@/crypto/trust/fingerprint'
import { unconfirmedRoomRecipients } from '@/crypto/trust/roomRecipients'
import { deviceRoster } from '@/crypto/trust/trustMap'
import type { DeviceRef, PeerBundle } from '@/crypto/worker/protocol'
import type { EncryptRefusal, SealAnswer } from '@/xmpp/ports'

function refused(refusal: EncryptRefusal): SealAnswer {
  const { reason, message } = refusal
  log.warn('omemo', 'encrypt refused', { reason, message })
  return { ok: false, ...refusal }
}

/** Encrypts a message for everybody who may read it, or says why not. Never rejects. */
export async function encryptMessage(to: string, text: string, options: SealOptions = {}): Promise<SealAnswer> {
  const capture = captureOperation()
  try {
    return await encryptFor(capture, to, text, options).catch((error: unknown) => {
      if (!(error instanceof DeviceListOutdated)) throw error
      // Tried once more: only the new list tells whether the user has anything to decide.
      capture.check()
      return encryptFor(capture, to, text, options)
    })
  } catch (error) {
    if (error instanceof EncryptRefused) {
      const { reason, message } = error
      return refused({ reason, message })
    }
    if (error instanceof OmemoRecipientTrustRequired)
      return refused({ reason: 'no_trusted', message: error.message, mustConfirm: true })
    log.error('omemo', 'encryptMessage failed', error)
    resetDeadWorker()
    return refused({ reason: 'error', message: errorText(error) || 'OMEMO encrypt error' })
  }
}

/**
 * Derives the next keys for these people's devices ahead, so that the next message needn't wait for them to be saved.
 */
export function prepareToSend(people: readonly string[]): void {
  if (!canEncrypt()) return
  const jids = [...new Set([...people.map(bareJid), omemo.account])]
  workerBatch(omemo.account, (keys) => keys.prepareNext(jids)).catch((error: unknown) =>
    log.warn('omemo', 'next keys not prepared', error),
  )
}

async function encryptFor(
  capture: OperationCapture,
  to: string,
  text: string,
  options: SealOptions,
): Promise<SealAnswer> {
  const { account, deviceId: thisDevice } = capture
  if (!canEncrypt() || thisDevice === null)
    throw new EncryptRefused('not_ready', 'OMEMO не готов (включите 🔒 или перезайдите).')
  const audience = audienceOf(account, thisDevice, to, options)
  const { peer, group, self, refusedToo, people, awaited } = audience
  demandAllowedPeople(audience, 'Проверьте участников защищённой комнаты перед отправкой')
  log.marker('OMEMO_ENCRYPT_BEGIN', { peer, group, self, members: people.length })

  const mustVerify = options.requireVerifiedRecipients === true && !group && !self
  const verified = mustVerify ? await verifyRecipients(peer) : undefined
  const lists = await readLists(audience, verified)
  capture.check()
  const bundles = verified && (await verifiedBundles(verified))
  if (group && !refusedToo && !awaited.every(isDeviceListAnswered))
    throw new EncryptRefused('no_session', 'Список устройств участника группы не прочитан. Сообщение не отправлено.')
  const { recipients, skipped } = chooseRecipients(audience, lists, verified && ((id) => verified.fingerprints.has(id)))
  const check = recipientCheck(capture, audience, recipients, verified)
  check()

  const withSession = await openSessions(recipients, peer, bundles, Boolean(options.passing))
  check()
  demandReached(audience, recipients, withSession, {
    person: 'Не удалось подготовить шифрование для каждого участника. Сообщение осталось на устройстве.',
    device:
      'Не удалось подготовить шифрование для одного из устройств. Сообщение осталось на устройстве. Проверьте связь и устройства OMEMO.',
  })
  if (verified) {
    const changed = await devicesWithOtherKeys(account, verified)
    check()
    for (const device of recipients) if (device.jid === peer && changed.has(device.deviceId)) withSession.delete(device)
  }
  if (self && withSession.size === 0)
    throw new EncryptRefused(
      'no_session',
      'Избранное: не удалось подготовить OMEMO для своих устройств. Параметры → Шифрование → Опубликовать ключи, затем попробуйте снова.',
    )

  const sealed = await sealOmemoPayload(text)
  const { keyB64, ivB64, payloadB64 } = payloadTexts(sealed)
  const context = { sender: account, senderDevice: thisDevice, destination: peer, group }
  const cacheAddress = options.readOnce ? undefined : await payloadCacheAddress(context, ivB64, payloadB64)
  const targets = recipients.filter((device) => withSession.has(device))
  const { passing, keepLater } = options
  const keys = await wrapKeys(targets, { account, keyB64, cacheAddress, group, passing, keepLater }, check)
  demandReached(audience, targets, new Set(keys.keys()), {
    person: 'Не удалось защитить сообщение для каждого участника. Повторим после восстановления связи.',
    device:
      'Не удалось защитить сообщение для одного из устройств. Сообщение осталось на устройстве. Проверьте связь и устройства OMEMO.',
  })
  if (keys.size === 0) throw new EncryptRefused('error', 'OMEMO: не удалось зашифровать ни для одного устройства.')

  const dropped = targets.filter((device) => !keys.has(device)).map(({ jid, deviceId }) => deviceKey(jid, deviceId))
  if (dropped.length > 0) log.marker('OMEMO_ENCRYPT_PARTIAL', { peer, dropped })
  const idsOf = (devices: Iterable<DeviceRef>, own: boolean) =>
    [...devices].filter(({ jid }) => (jid === account) === own).map(({ deviceId }) => deviceId)
  log.marker('OMEMO_ENCRYPT_OK', {
    peer,
    group,
    keys: keys.size,
    peerRids: idsOf(keys.keys(), false),
    droppedPeerRids: dropped,
    members: people.length,
    ownDevs: lists.get(account)?.length ?? 0,
    ownRids: idsOf(keys.keys(), true),
    skippedOwnRids: idsOf(skipped, true),
    skippedTrust: skipped.length,
    keyMaterialBytes: sealed.keyAndTag.length,
    ivBytes: sealed.iv.length,
    payloadBytes: sealed.payload.length,
  })
  const elements = [encryptedElement(thisDevice, [...keys.values()], ivB64, payloadB64), ...companionElements()]
  return { ok: true, elements, mayStillGo: () => holds(() => check(true)) }
}

/** Makes sure of a session with each device; answers those that have one. */
async function openSessions(
  devices: readonly DeviceRef[],
  peer: string,
  bundles: ReadonlyMap<number, PeerBundle> | undefined,
  passing: boolean,
): Promise<Set<DeviceRef>> {
  const open = new Set<DeviceRef>()
  await Promise.all(
    devices.map(async (device) => {
      const { jid, deviceId } = device
      const bundle = jid === peer ? bundles?.get(deviceId) : undefined
      if (await ensureSession(jid, deviceId, { bundle, passing })) open.add(device)
    }),
  )
  return open
}

function demandAllowedPeople({ account, peer, group, refusedToo, people, away }: Audience, refusal: string): void {
  if (group && !refusedToo && unconfirmedRoomRecipients(account, peer, [...people, ...away]).length > 0)
    throw new EncryptRefused('no_trusted', refusal)
}

async function readLists(
  { account, group, refusedToo, people, away }: Audience,
  verified?: VerifiedRecipients,
): Promise<ReadonlyMap<string, readonly number[]>> {
  const listOf = (jid: string) => {
    if (jid === account && !group) return getOwnDirectRoster()
    return verified ? verified.roster.ids : fetchDeviceList(jid)
  }
  // A lost phone may be off the list by now, and still holds what it got before.
  const onceKnown = (jid: string) => (refusedToo ? [...(deviceRoster(jid) ?? [])].map(Number) : [])
  const read = async (jid: string) => [jid, [...(await listOf(jid)), ...onceKnown(jid)]] as const
  return new Map(await Promise.all([...people, ...away, account].map(read)))
}

/**
 * Answers a check to call after every wait. Trust, a room's members and device lists can change meanwhile, and nothing
 * may go to somebody who lost the right to read it.
 */
function recipientCheck(
  capture: OperationCapture,
  audience: Audience,
  recipients: readonly DeviceRef[],
  verified?: VerifiedRecipients,
): (isSealed?: boolean) => void {
  const { account, thisDevice, peer, refusedToo } = audience
  const trusted = recipients.filter(
    ({ jid, deviceId }) => !refusedToo && !(jid === account && deviceId === thisDevice) && !(verified && jid === peer),
  )
  return (isSealed) => {
    capture.check()
    if (verified) demandStillVerified(verified, isSealed)
    demandAllowedPeople(audience, 'Список участников изменился. Проверьте комнату перед отправкой.')
    if (trusted.some(({ jid, deviceId }) => !resolveDeviceTrust(jid, deviceId, { recordUnknown: false }).allowEncrypt))
      throw new EncryptRefused('no_trusted', 'Доверие к устройству изменилось. Сообщение осталось на устройстве.')
  }
}

function holds(check: () => void): boolean {
  try {
    check()
    return true
  } catch {
    return false
  }
}

/** Dead devices whose session has another identity key than the verified one. For a living one, encryption refuses. */
async function devicesWithOtherKeys(account: string, verified: VerifiedRecipients): Promise<ReadonlySet<number>> {
  const { peer, fingerprints } = verified
  const pins = new Map(
    (await workerGetPinnedIdentities(account, peer)).map((pin) => [pin.deviceId, pin.identityKeyB64] as const),
  )
  const changed = new Set<number>()
  for (const [id, fingerprint] of fingerprints) {
    const pinned = pins.get(id)
    if (pinned && fingerprintOfIdentityKey(fromBase64(pinned)) === fingerprint) continue
    if (!isDeadDevice(peer, id))
      throw new EncryptRefused('no_session', 'Ключ сеанса не совпал с проверенным отпечатком устройства.')
    changed.add(id)
  }
  return changed
}
