import { toBase64 } from '@/core/bytes'
import { countOf } from '@/core/countOf'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { workerEncryptKey } from '@/crypto/keys/workerOperations'
import type { RepairResult } from '@/crypto/manager/autoRepair'
import { fetchDeviceList, isDeviceListUnreadable } from '@/crypto/manager/deviceLists'
import { type DeviceKey, encryptedElement, storeHint } from '@/crypto/manager/encryptedElement'
import { captureOperation, omemo, type OperationCapture } from '@/crypto/manager/managerState'
import { publishBundleAndDevices } from '@/crypto/manager/ownDevices'
import { canEncrypt } from '@/crypto/manager/readiness'
import { sessionError } from '@/crypto/manager/sessionErrors'
import { refreshSession } from '@/crypto/manager/sessions'
import { canEncryptToDevice } from '@/crypto/trust/deviceTrust'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** Running repairs, by account and peer. */
const running = new Map<string, Promise<RepairResult>>()

/** Builds new sessions with a peer's devices, or one's own others, and tells them so. Never rejects. */
export function repairPeer(jid: string): Promise<RepairResult> {
  const peer = bareJid(jid)
  const key = `${omemo.account}:${peer}`
  const other = running.get(key)
  if (other) return other
  const repair = repairPeerOnce(peer).finally(() => {
    if (running.get(key) === repair) running.delete(key)
  })
  running.set(key, repair)
  return repair
}

export const dropRunningRepairs = (): void => running.clear()

async function repairPeerOnce(peer: string): Promise<RepairResult> {
  if (!omemo.online || !getXmpp() || !canEncrypt() || omemo.deviceId === null)
    return { ok: false, message: 'OMEMO не готов (перезайдите в аккаунт)' }
  if (!peer) return { ok: false, message: 'Некорректный собеседник' }
  const capture = captureOperation()
  const own = peer === capture.account
  const check = () => {
    if (!capture.isCurrent() || !omemo.online || !canEncrypt())
      throw new Error('Соединение изменилось, наладка продолжится после подключения')
  }
  try {
    const listed = await fetchDeviceList(peer, { fresh: true })
    check()
    if (isDeviceListUnreadable(peer))
      return { ok: false, message: 'Не удалось обновить ключи собеседника. Повторим автоматически.' }
    const devices = listed.filter((id) => canEncryptToDevice(peer, id) && !(own && id === capture.deviceId))
    if (own && devices.length === 0) return { ok: true, message: 'Других ваших устройств нет.' }
    if (devices.length === 0)
      return { ok: false, message: 'У собеседника нет устройств OMEMO. Пусть откроет приложение.' }

    const rebuilt = await Promise.all(devices.map((id) => refreshSession(peer, id)))
    check()
    await publishBundleAndDevices()
    check()
    const notice = await encryptKeyTransport(peer, devices, capture)
    check()
    if (notice) {
      await capture.xmpp?.send(xml('message', { to: peer, type: 'chat', id: makeId('omkr') }, ...notice))
      check()
    }
    const built = rebuilt.filter(Boolean).length
    log.marker('OMEMO_REPAIR', { peer, devices: devices.length, built })
    return { ok: built > 0 && notice !== null, message: outcome(peer, devices, built, notice !== null) }
  } catch (error) {
    log.error('omemo', 'repairPeer failed', { jid: peer, err: error })
    return { ok: false, message: `Не удалось: ${userErrorText(error)}` }
  }
}

function outcome(peer: string, devices: readonly number[], built: number, told: boolean): string {
  const errors = devices.map((id) => sessionError(peer, id)).filter((error) => error !== undefined)
  const reasons = errors.slice(0, 3).join('; ') || 'причина неизвестна'
  const all = countOf(devices.length, 'устройства', 'устройств', 'устройств')
  if (built > 0 && told) return `Защищённое соединение обновлено (${built}/${all}).`
  if (told)
    return `Сессии не построились (${reasons}), но запрос ключей отправлен. Попросите собеседника написать заново.`
  return `Не удалось построить сессии: ${reasons}. Попросите собеседника перезапустить клиент и проверить, что OMEMO включён.`
}

/** A message without text that makes the peer's devices take over the new sessions. */
async function encryptKeyTransport(
  peer: string,
  deviceIds: readonly number[],
  capture: OperationCapture,
): Promise<Element[] | null> {
  const { account, deviceId: thisDevice } = capture
  const randomBase64 = (length: number) => toBase64(crypto.getRandomValues(new Uint8Array(length)))
  const keyB64 = randomBase64(32)
  const keys: DeviceKey[] = []
  for (const deviceId of deviceIds) {
    if (!canEncryptToDevice(peer, deviceId)) continue
    try {
      const { body, prekey } = await workerEncryptKey(account, peer, deviceId, keyB64)
      keys.push({ deviceId, prekey, bodyB64: body })
    } catch (error) {
      log.warn('omemo', 'key-transport device failed', { jid: peer, id: deviceId, err: error })
    }
    if (!capture.isCurrent()) return null
  }
  if (keys.length === 0 || thisDevice === null) return null
  log.info('omemo', 'key-transport built', { jid: peer, keys: keys.length })
  return [encryptedElement(thisDevice, keys, randomBase64(12)), storeHint()]
}
