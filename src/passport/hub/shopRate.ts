import { USDT_RATE_URL } from '@/core/deployment'
import { reportLocalError } from '@/core/log/errorJournal'

export interface ShopRate {
  rubPerUsd: number
  receivedAt: number
  expiresAt: number
}

export const RATE_REUSE_MS = 15 * 60_000
const RATE_VALID_MS = 120 * 60_000
const REQUEST_MS = 5000

let cached: ShopRate | undefined
let asking: Promise<void> | undefined

/** What a dollar costs, by the price of its coin; nothing for any answer of another form. */
export function parseUsdtRates(response: unknown): number | undefined {
  const { data } = (response ?? {}) as { data?: { currency?: unknown; rates?: Record<string, unknown> } | null }
  if (data?.currency !== 'USDT') return undefined
  const [rub, usd] = [data.rates?.RUB, data.rates?.USD]
  const isAmount = (text: unknown): text is string => typeof text === 'string' && /^\d+(?:\.\d+)?$/.test(text)
  if (!isAmount(rub) || !isAmount(usd)) return undefined
  const rate = Number(rub) / Number(usd)
  return Number.isFinite(rate) && rate > 0 ? rate : undefined
}

export function currentShopRate(): ShopRate | undefined {
  const now = Date.now()
  return cached && now >= cached.receivedAt && now < cached.expiresAt ? cached : undefined
}

async function ask(): Promise<void> {
  try {
    const response = await fetch(USDT_RATE_URL, {
      cache: 'no-store',
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      signal: AbortSignal.timeout(REQUEST_MS),
    })
    const rubPerUsd = response.ok ? parseUsdtRates(await response.json()) : undefined
    if (rubPerUsd === undefined) throw new Error('no rate')
    const receivedAt = Date.now()
    cached = { rubPerUsd, receivedAt, expiresAt: receivedAt + RATE_VALID_MS }
  } catch {
    reportLocalError('shop', 'sync')
  }
}

/** A rate of the last minutes, or the best there is. */
export async function fetchShopRate(): Promise<ShopRate | undefined> {
  const rate = currentShopRate()
  if (rate && Date.now() - rate.receivedAt < RATE_REUSE_MS) return rate
  asking ??= ask().finally(() => (asking = undefined))
  await asking
  return currentShopRate()
}
