import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isLinkIdConflicted } from '@/link/book/deviceBook'
import { isLinkDeviceNumber, normalizeDeviceNumber, padDeviceNumber } from '@/link/device/deviceNumber'
import { type LinkPacket, ownLinkKind } from '@/link/frames/packet'
import { sendLinkPacket } from '@/link/frames/sendPacket'
import { usableLinkClient } from '@/link/frames/usableClient'
import { isPairedDevice } from '@/link/grants/trustedGrants'
import type { PairedDevice } from '@/link/pairing/pairCache'
import { contactRoutes, findRoutes, pickCardRoute } from '@/link/session/cardRoutes'
import { isDeniedContact } from '@/link/session/deniedContacts'
import type { IncomingPacket } from '@/link/session/incoming'
import { isRosterPerson, linkOwner, ownNumber, pairWith } from '@/link/session/linkAccount'
import { makeLinkSid } from '@/link/session/linkSid'
import { takeHelloSlot } from '@/link/session/requestTimes'
import { sendLinkHello } from '@/link/session/sendHello'
import { getLinkSession } from '@/link/session/sessionState'
import {
  captureWork,
  clearSessionWork,
  goIdle,
  setLinkSession,
  setPassword,
  whileSessionRuns,
} from '@/link/session/sessionWork'
import { watchLinkPair } from '@/link/session/watchPair'
import { captureSession } from '@/xmpp/client/captureSession'

/** Encryption and sending the questions. */
const FIND_SEND_TIMEOUT_MS = 15_000
const FIND_ANSWER_WAIT_MS = 8000

const CONFLICT = 'Номер совпал у разных устройств. Подключение остановлено'
const NOT_LINKED = 'Сначала свяжите устройства в Линке'

/** Whether a new request may take the place of what runs. */
export const isFreeForRequest = (): boolean => ['idle', 'ask'].includes(getLinkSession().phase)
export const BUSY_TEXT = 'Сначала завершите текущий сеанс'

interface Find {
  sid: string
  peer: string
  number: string
  device: PairedDevice
  trusted: boolean
  win: boolean
  /** The only device that the contact has online: no other can answer. */
  onlyTarget?: string
}
let pending: (Find & { finish: (card?: IncomingPacket) => void }) | null = null

/** Asks the contact's computer for a session; without a number the paired one. Null when it began, or what is wrong. */
export const connectToContact = (contact: string, number: string): string | null => connect(contact, number, false)

/** The same by a grant, so that nobody has to be there. */
export const connectTrusted = (contact: string, number: string): string | null => connect(contact, number, true)

function connect(contact: string, wanted: string, trusted: boolean): string | null {
  const account = linkOwner()
  const peer = bareJid(contact)
  if (!account || !usableLinkClient()) return 'Сначала подключитесь к аккаунту'
  if (!peer || peer === account || !isRosterPerson(peer)) return 'Выберите человека из контактов'
  if (!ownNumber()) return 'Номер этого устройства недоступен'
  const device = pairWith(peer)
  if (!device) return NOT_LINKED
  const paired = padDeviceNumber(device.id)
  const number = normalizeDeviceNumber(wanted) ?? paired
  if (!isLinkDeviceNumber(number) || number !== paired || isLinkIdConflicted(account, number))
    return 'Номер компьютера не удалось проверить'
  if (!isFreeForRequest()) return BUSY_TEXT
  if (!takeHelloSlot()) return 'Слишком часто. Подождите минуту'

  const { win } = getLinkSession()
  clearSessionWork()
  setPassword()
  const known =
    !trusted && !isDeniedContact(peer) && pickCardRoute(account, contactRoutes(peer), number, device.fingerprint)
  if (known) return sendLinkHello({ address: known.route, kind: 'windows', win, number: known.id, open: false })
  findComputer({ sid: makeLinkSid('find'), peer, number, device, trusted, win })
  return null
}

function findComputer(find: Find): void {
  const { peer, sid, number, win } = find
  const routes = contactRoutes(peer)
  const isCurrent = captureWork()
  const { sameAccount } = captureSession()
  let timer: ReturnType<typeof setTimeout> | undefined
  const finishWith = (text: string) => finish(undefined, text)
  const finish = (card?: IncomingPacket, failure?: string) => {
    if (pending?.sid !== sid || !isCurrent() || getLinkSession().phase !== 'seek') return
    clearTimeout(timer)
    pending = null
    const text = sameAccount() ? (card ? askFound(find, card) : failure) : 'Соединение прервалось. Повторите запрос.'
    if (!text) return
    goIdle(text)
    if (win) showToast(text)
  }
  pending = { ...find, finish, ...(routes.length === 1 && { onlyTarget: routes[0] }) }
  setLinkSession({
    phase: 'seek',
    peer,
    peerName: chatName(peer),
    caller: true,
    win,
    note: 'Ищем компьютер контакта…',
  })
  whileSessionRuns('find', () => {
    clearTimeout(timer)
    if (pending?.sid === sid) pending = null
  })
  watchLinkPair(peer)
  timer = setTimeout(
    finishWith,
    FIND_SEND_TIMEOUT_MS,
    'Подготовка защищённого запроса заняла слишком много времени. Повторите попытку.',
  )
  void sendFinds(findRoutes(peer), sid, number).then((sent) => {
    if (pending?.sid !== sid) return
    clearTimeout(timer)
    if (!sent) return finishWith('Не удалось отправить запрос Линка. Проверьте защищённую связь с контактом.')
    const silence = 'Компьютер не ответил. Проверьте, запущен ли на нём Tremzor и связаны ли устройства в Линке.'
    timer = setTimeout(finishWith, FIND_ANSWER_WAIT_MS, silence)
  })
}

/** Asks each address for the computer; whether at least one question went out. */
export async function sendFinds(routes: readonly string[], sid: string, number: string): Promise<boolean> {
  const body = JSON.stringify({ kind: 'windows', want: number })
  const packet = { action: 'find', sid, id: ownNumber(), kind: ownLinkKind(), body } as const
  const sent = await Promise.allSettled(routes.map(async (route) => sendLinkPacket(route, packet)))
  return sent.some((result) => result.status === 'fulfilled' && result.value)
}

/** Asks the device that answered. Null when the request went out, or what is wrong. */
function askFound({ peer, device, trusted, win }: Find, card: IncomingPacket): string | null {
  if (card.kind !== 'windows') return otherKindText(card)
  if (isLinkIdConflicted(linkOwner(), card.id)) return CONFLICT
  if (trusted && !isPairedDevice(linkOwner(), ownNumber(), peer, device)) return NOT_LINKED
  const request = { address: card.route, kind: card.kind, win, number: card.id, open: false }
  return sendLinkHello(trusted ? { ...request, trusted: device } : request)
}

const otherKindText = ({ kind }: Pick<LinkPacket, 'kind'>): string =>
  `Ответил ${kind === 'android' ? 'телефон' : 'браузер'}. Для управления нужен компьютер Windows.`

/** A device said what it is: maybe it is the one that is looked for. */
export function offerToFind(card: IncomingPacket): void {
  if (!pending) return
  const { sid, peer, number, device, onlyTarget, finish } = pending
  const samePairing = device.id === card.pair.id && device.fingerprint === card.pair.fingerprint
  const answers = samePairing && card.sid === sid && card.peer === peer && card.id === number
  if (answers && (onlyTarget === undefined || onlyTarget === card.route)) finish(card)
}
