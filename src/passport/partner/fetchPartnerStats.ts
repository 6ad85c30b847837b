import { log } from '@/core/log/logger'
import { useSettings } from '@/core/settings/settingsStore'
import { passportOwner } from '@/passport/binding/accountRecords'
import { subscribePassportContext } from '@/passport/binding/passportContext'
import { getPassportToken, passportTokenReady } from '@/passport/binding/passportToken'
import { normalizeRelayUrl } from '@/passport/binding/relayAddress'
import { type PartnerDays, type PartnerSnapshot, validatePartnerSnapshot } from '@/passport/partner/partnerSnapshot'

export type PartnerStats =
  | { status: 'ready'; data: PartnerSnapshot }
  | { status: 'unlinked' | 'unavailable' | 'error'; note: string }

const MAX_BYTES = 262_144
const REQUEST_MS = 12_000

const STOPPED = {
  context: { status: 'unlinked', note: 'Привязка или сервер изменились. Откройте кабинет заново.' },
  cancelled: { status: 'error', note: 'Загрузка отменена.' },
  timeout: { status: 'error', note: 'Сервер не ответил вовремя. Повторите загрузку.' },
} as const
type StopReason = keyof typeof STOPPED

const error = (note: string): PartnerStats => ({ status: 'error', note })

/** Whose figures these are: account, relay and token. */
export const partnerIdentity = (): string =>
  JSON.stringify([passportOwner(), useSettings.getState().passportRelayUrl, getPassportToken()])

/** The relay's address for statistics, which must be plain. */
function statsAddress(relay: string, days: PartnerDays): string | undefined {
  const base = normalizeRelayUrl(relay)
  if (!base || !URL.canParse(base)) return undefined
  const { username, password } = new URL(base)
  return username || password || /[?#]/.test(base) ? undefined : `${base}/v1/partner?days=${days}`
}

/** Reads no more than a sound answer can have. */
async function readBody(response: Response): Promise<unknown> {
  if (Number(response.headers.get('content-length')) > MAX_BYTES) throw new Error('too long')
  const reader = response.body!.getReader()
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let text = ''
  let length = 0
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return JSON.parse(text + decoder.decode())
    length += value.length
    if (length > MAX_BYTES) {
      await reader.cancel()
      throw new Error('too long')
    }
    text += decoder.decode(value, { stream: true })
  }
}

async function request(address: string, token: string, days: PartnerDays, signal: AbortSignal): Promise<PartnerStats> {
  const response = await fetch(address, {
    headers: { Authorization: `Bearer ${token}` },
    credentials: 'omit',
    redirect: 'error',
    cache: 'no-store',
    signal,
  })
  if (response.status === 401) return { status: 'unlinked', note: 'Привязка отозвана. Подтвердите её в Паспорте.' }
  if ([404, 409, 503].includes(response.status))
    return { status: 'unavailable', note: 'Данные кабинета пока недоступны. Их можно открыть в веб-кабинете VPN.' }
  if (!response.ok) return error('Не удалось загрузить статистику. Повторите позже.')
  const data = validatePartnerSnapshot(await readBody(response), days)
  return data ? { status: 'ready', data } : error('Не удалось проверить ответ кабинета. Повторите позже.')
}

/** What the partner programme counts for the user; never fails, but says what is in the way. */
export async function fetchPartnerStats(relay: string, days: PartnerDays, signal: AbortSignal): Promise<PartnerStats> {
  if (signal.aborted) return STOPPED.cancelled
  await passportTokenReady()
  // The token is that of the relay which is set by now.
  if (relay !== useSettings.getState().passportRelayUrl) return STOPPED.context
  if (signal.aborted) return STOPPED.cancelled
  const address = statsAddress(relay, days)
  if (!address) return { status: 'unavailable', note: 'Сервер партнёрского кабинета не подключён.' }
  const [owner, token] = [passportOwner(), getPassportToken()]
  if (!owner || !token)
    return { status: 'unlinked', note: 'Привяжите аккаунт в Паспорте, чтобы открыть свою статистику.' }

  const identity = partnerIdentity()
  const abort = new AbortController()
  let reason: StopReason | undefined
  const stop = (why: StopReason) => {
    reason ??= why
    abort.abort()
  }
  const look = () => {
    if (partnerIdentity() !== identity) stop('context')
  }
  const cancel = () => stop('cancelled')
  const timer = setTimeout(() => stop('timeout'), REQUEST_MS)
  signal.addEventListener('abort', cancel)
  const unsubscribe = subscribePassportContext(look)
  try {
    const answer = await request(address, token, days, abort.signal)
    look()
    return reason ? STOPPED[reason] : answer
  } catch (failure) {
    if (reason) return STOPPED[reason]
    log.warn('passport', 'no statistics of the partner programme', { kind: (failure as Error).name })
    return error('Не удалось проверить ответ кабинета. Повторите позже.')
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
    unsubscribe()
  }
}
