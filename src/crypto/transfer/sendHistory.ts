import { peerOfKey } from '@/core/jid'
import { announce } from '@/core/appBus'
import { wait } from '@/core/wait'
import { userErrorText } from '@/core/errorText'
import { gzipBytes } from '@/core/gzip'
import { log } from '@/core/log/logger'
import { accountGuard } from '@/core/session/accountGuard'
import { chatKindOf, isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { deletedNames } from '@/core/session/deletedHere'
import { useSession } from '@/core/session/sessionStore'
import { listOwnDevices } from '@/crypto/manager/deviceListing'
import { isReady } from '@/crypto/manager/readiness'
import { uploadViaHttpSlot } from '@/crypto/ports'
import { shellKeepsHistory } from '@/crypto/recovery/authorizations'
import { type ArchivedChat, type HistoryTransferArchive } from '@/crypto/transfer/historyArchive'
import { tellOwnDevices } from '@/crypto/transfer/tellOwnDevices'
import { parseTransferCode, type TransferCodePayload } from '@/crypto/transfer/transferCode'
import {
  deriveTransferKey,
  exportTransferPublicKey,
  generateTransferKeyPair,
  importTransferPublicKey,
  sealTransferArchive,
  sha256Hex,
} from '@/crypto/transfer/transferCrypto'
import { setDeviceTrust } from '@/crypto/trust/deviceTrust'
import { plainFingerprint } from '@/crypto/trust/fingerprint'
import { peopleToHandOver } from '@/crypto/trust/roomPeople'
import { type HistoryProgress, loadWholeHistory } from '@/xmpp/archive/wholeHistory'
import { exportAllHistory } from '@/xmpp/history/localHistory'

const SECOND_LOOK_MS = 2500

/** A read code, and what would be sent for it. */
export interface InspectedTransferCode {
  payload: TransferCodePayload
  /** The account's device with the code's fingerprint. */
  deviceId?: number
  fpMatch: 'ok' | 'not-found' | 'no-fp' | 'omemo-off'
  chats: number
  messages: number
}

/** Looks for the account's other device with this fingerprint. A new one may take a moment to show up. */
async function findOwnDeviceByFingerprint(fingerprint: string): Promise<number | undefined> {
  for (const isLast of [false, true]) {
    const { others } = await listOwnDevices()
    const found = others.find((device) => plainFingerprint(device.fingerprint) === plainFingerprint(fingerprint))
    if (found) return found.deviceId
    if (!isLast) await wait(SECOND_LOOK_MS)
  }
  return undefined
}

async function matchDevice({ fp }: TransferCodePayload): Promise<Pick<InspectedTransferCode, 'fpMatch' | 'deviceId'>> {
  if (!fp) return { fpMatch: 'no-fp' }
  if (!isReady()) return { fpMatch: 'omemo-off' }
  try {
    const deviceId = await findOwnDeviceByFingerprint(fp)
    return deviceId === undefined ? { fpMatch: 'not-found' } : { fpMatch: 'ok', deviceId }
  } catch (error) {
    log.warn('transfer', 'own devices not listed', error)
    return { fpMatch: 'not-found' }
  }
}

export async function inspectTransferCode(text: string): Promise<InspectedTransferCode> {
  const payload = parseTransferCode(text)
  if (!payload) throw new Error('Код не распознан. Скопируйте его целиком на новом устройстве.')
  const match = await matchDevice(payload)
  const lists = Object.values((await exportAllHistory()).chats)
  return { payload, ...match, chats: lists.length, messages: lists.reduce((sum, list) => sum + list.length, 0) }
}

interface SendCallbacks {
  onStatus: (text: string) => void
  onDone: (sent: { messages: number; bytes: number; partial: boolean }) => void
  onError: (text: string) => void
}

/**
 * Encrypts the account's history for the device that showed the code, and tells it where to fetch it. Never rejects.
 */
export async function sendHistoryTransfer(
  code: InspectedTransferCode,
  { markVerified }: { markVerified: boolean },
  { onStatus, onDone, onError }: SendCallbacks,
): Promise<void> {
  const { account, check, step, dispose } = accountGuard(() => new Error('Аккаунт сменился. История не отправлена.'))
  try {
    if (!account) throw new Error('Не подключены к серверу')
    const { payload, deviceId, fpMatch } = code
    const tellProgress = ({ chat, chats, messages }: HistoryProgress) => {
      check()
      onStatus(`Собираю историю: чат ${chat} из ${chats}, сообщений в нём: ${messages}…`)
    }
    onStatus('Собираю историю…')
    const partial = !shellKeepsHistory() && !(await step(loadWholeHistory(tellProgress)))
    const chats = archivedChats(account, (await step(exportAllHistory())).chats)
    const messages = Object.values(chats).reduce((sum, chat) => sum + chat.messages.length, 0)
    if (messages === 0) throw new Error('История пуста – переносить нечего')

    onStatus('Шифрую архив…')
    const archive: HistoryTransferArchive = {
      v: 1,
      account,
      exportedAt: Date.now(),
      chats,
      ...(partial && { partial }),
    }
    const { sealed, spub } = await step(sealFor(payload, archive))

    onStatus('Загружаю на сервер…')
    const file = new Blob([sealed], { type: 'application/octet-stream' })
    const { getUrl } = await step(uploadViaHttpSlot(file, `history-transfer-${payload.id}.bin`, file.type))

    onStatus('Отправляю ссылку новому устройству…')
    const sha = await step(sha256Hex(sealed))
    await step(tellOwnDevices({ id: payload.id, url: getUrl, spub, sha, bytes: String(sealed.length) }))

    const marked = markVerified && deviceId !== undefined
    if (marked) {
      setDeviceTrust(account, deviceId, 'verified', { expectedFingerprint: payload.fp })
      announce('tremzor-own-device-verified')
    }
    log.info('transfer', 'send done', { id: payload.id, messages, bytes: sealed.length, fpMatch, marked, partial })
    onDone({ messages, bytes: sealed.length, partial })
  } catch (error) {
    log.warn('transfer', 'send failed', error)
    onError(userErrorText(error))
  } finally {
    dispose()
  }
}

function archivedChats(account: string, chats: Awaited<ReturnType<typeof exportAllHistory>>['chats']) {
  const { contacts } = useSession.getState()
  const archived: Record<string, ArchivedChat> = {}
  for (const [key, messages] of Object.entries(chats)) {
    if (messages.length === 0) continue
    const peer = peerOfKey(account, key)
    const contact = findContact(contacts, peer)
    const deleted = deletedNames(account, peer)
    archived[key] = {
      ...(contact?.name && { name: contact.name }),
      ...(contact?.kind && { kind: chatKindOf(contact) }),
      messages,
      ...(deleted.length > 0 && { deleted }),
      ...(isRoom(contact) && { people: peopleToHandOver(account, peer) }),
    }
  }
  return archived
}

async function sealFor({ id, k }: TransferCodePayload, archive: HistoryTransferArchive) {
  const packed = await gzipBytes(new TextEncoder().encode(JSON.stringify(archive)))
  const { privateKey, publicKey } = await generateTransferKeyPair()
  const key = await deriveTransferKey(privateKey, await importTransferPublicKey(k), id)
  return { sealed: await sealTransferArchive(key, packed), spub: await exportTransferPublicKey(publicKey) }
}
