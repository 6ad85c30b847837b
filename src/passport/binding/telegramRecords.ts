import { announce } from '@/core/appBus'
import { toHex } from '@/core/bytes'
import { VPN_BOT_URL } from '@/core/deployment'
import {
  HANDLE,
  parseRecord,
  PENDING,
  readOwnerValue,
  removeOwnerValue,
  writeOwnerValue,
} from '@/passport/binding/accountRecords'
import { relayNow } from '@/passport/binding/relayAddress'

/** A wish to bind: the bot tells the relay whose code it was shown. */
export interface TelegramBindRequest {
  code: string
  /** When it was made, in ms; nothing for those of earlier versions. */
  at: number | null
  /** The only one that may hear of the code: whoever knows it can fetch the token there. */
  relay: string
}

export const notifyPassportContext = (): void => announce('tremzor-passport-context')

/** The bound Telegram account; empty without one. */
export function getTelegramHandle(): string {
  const stored = readOwnerValue(HANDLE) ?? ''
  return stored.startsWith('tg:') ? stored.slice(3) : ''
}

export function setTelegramHandle(text: string): void {
  const handle = text.replace(/[^\w]/g, '').slice(0, 32)
  if (handle) writeOwnerValue(HANDLE, `tg:${handle}`)
}

/** Digits alone are an id, which nobody can be called by. */
export const telegramName = (handle: string): string => (/^\d+$/.test(handle) ? handle : `@${handle}`)

function newTelegramBindCode(): string {
  try {
    return `bind_${toHex(crypto.getRandomValues(new Uint8Array(12)))}`
  } catch {
    throw new Error('Нет криптографического генератора: код привязки не создан')
  }
}

/** Opens a request and answers the address at which the bot takes it. */
export function beginTelegramBind(): string {
  const code = newTelegramBindCode()
  writeOwnerValue(PENDING, JSON.stringify({ code, at: Date.now(), relay: relayNow() }))
  notifyPassportContext()
  return `${VPN_BOT_URL}?start=${encodeURIComponent(code)}`
}

function parseRequest(stored: string): TelegramBindRequest | null {
  const record: Record<string, unknown> = parseRecord(stored) ?? { code: stored.startsWith('bind_') && stored }
  const { code, at, relay } = record
  if (typeof code !== 'string' || !code) return null
  return { code, at: typeof at === 'number' ? at : null, relay: typeof relay === 'string' ? relay : '' }
}

let read: { stored: string; request: TelegramBindRequest | null } | undefined

/** The open request, as long as its relay is set. */
export function getTelegramBindRequest(): TelegramBindRequest | null {
  const stored = readOwnerValue(PENDING)
  if (stored === null) return null
  if (read?.stored !== stored) read = { stored, request: parseRequest(stored) }
  const { request } = read
  if (!request || request.relay === relayNow()) return request
  if (request.relay) return null
  // Earlier versions didn't note the relay.
  writeOwnerValue(PENDING, JSON.stringify({ ...request, relay: relayNow() }))
  return getTelegramBindRequest()
}

export function cancelTelegramBind(): void {
  removeOwnerValue(PENDING)
  notifyPassportContext()
}
