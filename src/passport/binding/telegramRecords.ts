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

/** A wish to bind: the bot tells the relay whose code it was shown. */
export interface TelegramBindRequest {
  code: string
  /** When it was made, in ms; nothing for those of earlier versions. */
  at: number | null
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
  writeOwnerValue(PENDING, JSON.stringify({ code, at: Date.now() }))
  notifyPassportContext()
  return `${VPN_BOT_URL}?start=${encodeURIComponent(code)}`
}

export function getTelegramBindRequest(): TelegramBindRequest | null {
  const stored = readOwnerValue(PENDING)
  const { code, at } = parseRecord(stored) ?? {}
  if (typeof code === 'string' && code) return { code, at: typeof at === 'number' ? at : null }
  return stored?.startsWith('bind_') ? { code: stored, at: null } : null
}

export function cancelTelegramBind(): void {
  removeOwnerValue(PENDING)
  notifyPassportContext()
}
