import { showToast } from '@/core/notify/toast'
import { isLinkIdConflicted, findLinkCard } from '@/link/book/deviceBook'
import { normalizeDeviceNumber, padDeviceNumber } from '@/link/device/deviceNumber'
import { isLinkPin } from '@/link/device/pinHash'
import { usableLinkClient } from '@/link/frames/usableClient'
import { findRoutes } from '@/link/session/cardRoutes'
import { BUSY_TEXT, isFreeForRequest, sendFinds } from '@/link/session/connectToComputer'
import type { IncomingPacket } from '@/link/session/incoming'
import { isRosterPerson, linkedContacts, linkOwner, ownNumber } from '@/link/session/linkAccount'
import { makeLinkSid } from '@/link/session/linkSid'
import { sendLinkHello } from '@/link/session/sendHello'
import { getLinkSession } from '@/link/session/sessionState'
import {
  captureWork,
  clearSessionWork,
  goIdle,
  password as asked,
  setLinkSession,
  setPassword,
  whileSessionRuns,
  work,
} from '@/link/session/sessionWork'
import { watchLinkPair } from '@/link/session/watchPair'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const ANSWER_WAIT_MS = 12_000
const CONFLICT = 'Номер совпал у разных людей. Подключение остановлено'

/** The contacts whose linked device has the number. */
const holdersOf = (number: string): string[] =>
  linkedContacts().flatMap(({ jid, pair }) => (padDeviceNumber(pair.id) === number ? [jid] : []))

function refusal(number: string | null, password: string): string | null {
  const account = linkOwner()
  if (!number) return 'Номер – это 9 цифр'
  if (!isLinkPin(password)) return 'PIN – от 6 до 12 цифр'
  if (account && number === ownNumber()) return 'Это номер этого устройства'
  if (!getXmpp()) return 'Нет сети'
  if (!usableLinkClient()) return 'Аккаунт закрывается. Войдите снова'
  if (!account || !ownNumber()) return 'Сначала войдите в аккаунт'
  if (isLinkIdConflicted(account, number)) return CONFLICT
  const card = findLinkCard(account, number)
  if (card && !isRosterPerson(card.jid)) return 'Этот номер не у человека из списка'
  const holders = holdersOf(number)
  if (holders.length > 1 || (card && holders.length === 1 && card.jid !== holders[0])) return CONFLICT
  if (!holders.length) return 'Сначала свяжите устройства в Линке'
  return isFreeForRequest() ? null : BUSY_TEXT
}

/**
 * Enters a computer by its number and password. `win`: the session shows its window; `refused`: hears that the password
 * is wrong. Null, or what is wrong.
 */
export function connectByNumber(typed: string, password: string, win: boolean, refused = () => {}): string | null {
  const number = normalizeDeviceNumber(typed)
  const wrong = refusal(number, password)
  if (wrong || !number) return wrong
  const holder = holdersOf(number)[0]!
  clearSessionWork()
  setPassword({ typed: password, last: password, number, holder, refused })
  const sid = makeLinkSid('find')
  work.findSid = sid
  setLinkSession({ phase: 'seek', caller: true, win, note: 'Ищем этот номер среди своих.' })
  const isCurrent = captureWork()
  const seeks = () => isCurrent() && getLinkSession().phase === 'seek'
  const fail = (text: string) => {
    if (!seeks()) return
    goIdle(text, { win })
    if (win) showToast(text) // on a phone the page's own line is out of sight
  }
  const silence = 'Компьютер не ответил. Проверьте номер, связь и привязку устройств в Линке.'
  const timer = setTimeout(fail, ANSWER_WAIT_MS, silence)
  whileSessionRuns('find', () => clearTimeout(timer))
  watchLinkPair(holder)
  void sendFinds(findRoutes(holder), sid, number).then((sent) => {
    if (!sent) fail('Не удалось отправить запрос Линка. Проверьте связь устройств.')
  })
  return null
}

/** The computer that was looked for by its number answered. */
export function askFoundNumber({ kind, route, sid, id, peer }: IncomingPacket): void {
  const { phase, win } = getLinkSession()
  if (phase !== 'seek' || sid !== work.findSid || id !== asked.number || peer !== asked.holder) return
  const failure =
    kind === 'windows'
      ? sendLinkHello({ address: route, kind, win, number: id, open: true })
      : 'Ответило другое устройство. Для управления нужен компьютер Windows.'
  if (failure) goIdle(failure, { win })
}
