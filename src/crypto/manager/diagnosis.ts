import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { fetchBundle, isBundleUnreadable } from '@/crypto/manager/bundles'
import { getFingerprint } from '@/crypto/manager/deviceListing'
import { fetchDeviceList, isDeviceListUnreadable } from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import { publishBundleAndDevices } from '@/crypto/manager/ownDevices'
import { fingerprintFromPubB64, plainFingerprint } from '@/crypto/trust/fingerprint'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'

/** How this device's published keys compare with its real ones. `broken`: others can't write to it. */
interface Finding {
  lines: string[]
  broken: boolean
}

async function checkList(account: string, deviceId: number): Promise<Finding> {
  try {
    const ids = await fetchDeviceList(account, { fresh: true })
    if (isDeviceListUnreadable(account))
      return { lines: ['✗ Сервер не отдал список устройств: есть ли мы в нём, неизвестно.'], broken: true }
    const listed = ids.includes(deviceId)
    const verdict = listed ? '✓ Наш rid в списке устройств.' : '✗ Нашего rid НЕТ в списке – собеседники не видят нас.'
    return { lines: [`Устройства на сервере: ${ids.join(', ') || '(пусто)'}`, verdict], broken: !listed }
  } catch (error) {
    return { lines: [`✗ Не удалось прочитать список устройств: ${userErrorText(error)}`], broken: true }
  }
}

async function checkBundle(account: string, deviceId: number, fingerprint: string): Promise<Finding> {
  try {
    const bundle = await fetchBundle(account, deviceId)
    if (!bundle) {
      const found = isBundleUnreadable(account, deviceId) ? 'прочитать не удалось' : 'не найден'
      return { lines: [`✗ Наш bundle на сервере ${found}.`], broken: true }
    }
    const published = fingerprintFromPubB64(bundle.identityKey)
    if (plainFingerprint(published) === plainFingerprint(fingerprint))
      return { lines: ['✓ Опубликованный ключ совпадает с локальным.'], broken: false }
    const line = `✗ КЛЮЧ НА СЕРВЕРЕ ДРУГОЙ (${published.slice(0, 16)}…) – вот почему входящие не читаются.`
    return { lines: [line], broken: true }
  } catch (error) {
    return { lines: [`✗ Не удалось прочитать bundle: ${userErrorText(error)}`], broken: true }
  }
}

async function republish(deviceId: number): Promise<string> {
  try {
    await publishBundleAndDevices()
    log.marker('OMEMO_DIAG_FIX', { deviceId })
    return '→ Исправлено: ключи переопубликованы.'
  } catch (error) {
    return `→ Переопубликовать не вышло: ${userErrorText(error)}`
  }
}

const OFFLINE = 'Нет связи с сервером. Проверьте, когда она появится.'
const isOffline = () => useSession.getState().conn !== 'online'

/** Checks how others see this device, repairs that, and reports in lines for the user. */
export async function diagnoseAndFix(): Promise<string> {
  const { account, deviceId } = omemo
  if (deviceId === null || !account)
    return keysPlace().elsewhere ? KEYS_ELSEWHERE : 'OMEMO не готов – войдите в аккаунт и включите OMEMO.'
  if (isOffline()) return OFFLINE
  const fingerprint = (await getFingerprint())?.fingerprint ?? ''
  const list = await checkList(account, deviceId)
  const bundle = await checkBundle(account, deviceId, fingerprint)
  if (isOffline()) return OFFLINE // without an answer nothing is proven, and nothing could be published
  const ending =
    list.broken || bundle.broken
      ? await republish(deviceId)
      : 'Всё сходится. Если входящие всё равно 🔒 – жмите «🔧 Наладить шифрование» под сообщением.'
  return [
    `Моё устройство (rid): ${deviceId}`,
    `Локальный отпечаток: ${fingerprint ? `${fingerprint.slice(0, 23)}…` : 'нет'}`,
    ...list.lines,
    ...bundle.lines,
    ending,
  ].join('\n')
}
