import { safePartnerLink } from '@/passport/partner/partnerLink'

export type PartnerDays = 7 | 30 | 90

const SERVICES = ['vpn', 'shop', 'sos'] as const
export type PartnerService = (typeof SERVICES)[number]

export interface PartnerCampaign {
  code: string
  name: string
  clicks: number
  paidCustomers: number
  earnedStars: number
}

/** What the partner programme has paid and counted. Amounts are stars; refunds are negative. */
export interface PartnerSnapshot {
  currency: 'XTR'
  rubPerStar: string
  period: { days: PartnerDays; start: string; end: string }
  metrics: { clicks: number; registrations: number; paidCustomers: number; earnedStars: number }
  balance: { availableStars: number; lifetimeEarnedStars: number; reconciliationStars?: number }
  daily: readonly { date: string; earnedStars: number }[]
  /** Nothing where a service doesn't count yet. */
  services: readonly { serviceId: PartnerService; earnedStars: number | null; paidCustomers: number | null }[]
  campaigns: readonly PartnerCampaign[]
  levels: readonly { depth: number; rateBps: number; earnedStars: number }[]
  links: { tracking: string | null; invite: string | null; cabinet?: string | null }
  webhooks: {
    url: string
    events: readonly string[]
    macros: readonly string[]
    available: boolean
    managementUrl?: string | null
  }
  policy: { version: string; active: boolean; services: readonly PartnerRate[] }
  updatedAt: string
}

interface PartnerRate {
  serviceId: PartnerService
  rateBps: number
  lifetime: boolean
  producerAvailable: boolean
}

export const PARTNER_RATES: Readonly<Record<PartnerService, Pick<PartnerRate, 'rateBps' | 'lifetime'>>> = {
  vpn: { rateBps: 5000, lifetime: true },
  shop: { rateBps: 300, lifetime: false },
  sos: { rateBps: 1000, lifetime: true },
}

const DAY_MS = 86_400_000
const MOST = 2_000_000_000_000

class Broken extends Error {}
function must(holds: boolean): asserts holds {
  if (!holds) throw new Broken()
}

type Fields = Record<string, unknown>

function record(value: unknown): Fields {
  must(typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype)
  return value as Fields
}
function list<T>(value: unknown, read: (entry: unknown, index: number) => T, least: number, most = least): T[] {
  must(Array.isArray(value) && value.length >= least && value.length <= most)
  return Array.from(value as unknown[], read)
}
function count(value: unknown, most = MOST): number {
  must(Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= most)
  return value as number
}
function amount(value: unknown): number {
  must(Number.isSafeInteger(value) && Math.abs(value as number) <= MOST)
  return value as number
}
function text(value: unknown, most = 240): string {
  must(typeof value === 'string' && value.length <= most)
  return value
}
function oneOf<T>(value: unknown, ...allowed: T[]): T {
  must(allowed.includes(value as T))
  return value as T
}
function utcTime(value: unknown): string {
  must(typeof value === 'string' && /^(?!0000)\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,6})?(?:Z|\+00:00)$/.test(value))
  const time = new Date(value)
  must(!Number.isNaN(time.getTime()) && time.toISOString().slice(0, 19) === value.slice(0, 19))
  return value
}
function link(value: unknown): string | null {
  if (value === null) return null
  const safe = safePartnerLink(value)
  must(safe !== null)
  return safe
}
const isEachOnce = (values: readonly unknown[]) => new Set(values).size === values.length
const optional = <T>(fields: Fields, name: string, read: (value: unknown) => T): { [key: string]: T } =>
  fields[name] === undefined ? {} : { [name]: read(fields[name]) }

function readPeriod(value: unknown, days: PartnerDays): PartnerSnapshot['period'] {
  const fields = record(value)
  oneOf(fields.days, days)
  oneOf(fields.scope, 'period')
  const [start, end] = [utcTime(fields.start), utcTime(fields.end)]
  const [from, length] = [Date.parse(start), Date.parse(end) - Date.parse(start)]
  must(length > 0 && length >= (days - 1) * DAY_MS && length < days * DAY_MS)
  must(from % DAY_MS === 0 && !/\.\d*[1-9]/.test(start))
  return { days, start, end }
}

function readPolicy(value: unknown): PartnerSnapshot['policy'] {
  const fields = record(value)
  oneOf(fields.basis, 'sales-revenue')
  oneOf(fields.qualification, 'none')
  const active = oneOf(fields.activation, 'active', 'pending') === 'active'
  if (fields.effectiveAt === null) must(!active)
  else utcTime(fields.effectiveAt)
  const services = list(
    fields.services,
    (entry): PartnerRate => {
      const { serviceId, rateBps, lifetime, producerAvailable } = record(entry)
      const id = oneOf(serviceId, ...SERVICES)
      must(rateBps === PARTNER_RATES[id].rateBps && lifetime === PARTNER_RATES[id].lifetime)
      return { serviceId: id, ...PARTNER_RATES[id], producerAvailable: oneOf(producerAvailable, true, false) }
    },
    3,
  )
  must(isEachOnce(services.map(({ serviceId }) => serviceId)))
  list(
    fields.tree,
    (entry, index) => {
      const { depth, rateBps } = record(entry)
      must(depth === index + 1 && rateBps === [200, 100][index])
    },
    2,
  )
  return { version: oneOf(fields.version, 'tremzor-affiliate-v2'), active, services }
}

function readServices(value: unknown, rates: readonly PartnerRate[]): PartnerSnapshot['services'] {
  const services = list(
    value,
    (entry) => {
      const { serviceId, availability, earnedStars, paidCustomers } = record(entry)
      const id = oneOf(serviceId, ...SERVICES)
      if (oneOf(availability, 'available', 'unavailable') === 'unavailable') {
        must(earnedStars === null && paidCustomers === null)
        return { serviceId: id, earnedStars: null, paidCustomers: null }
      }
      must(rates.some((rate) => rate.serviceId === id && rate.producerAvailable))
      return { serviceId: id, earnedStars: amount(earnedStars), paidCustomers: count(paidCustomers) }
    },
    3,
  )
  must(isEachOnce(services.map(({ serviceId }) => serviceId)))
  return services
}

function readDaily(value: unknown, { days, start }: PartnerSnapshot['period'], total: number) {
  const daily = list(
    value,
    (entry, index) => {
      const { date, earnedStars } = record(entry)
      must(date === new Date(Date.parse(start) + index * DAY_MS).toISOString().slice(0, 10))
      return { date: date as string, earnedStars: amount(earnedStars) }
    },
    days,
  )
  must(daily.reduce((sum, { earnedStars }) => sum + earnedStars, 0) === total)
  return daily
}

function readCampaign(value: unknown): PartnerCampaign {
  const { code, name, clicks, paidCustomers, earnedStars, scope } = record(value)
  oneOf(scope, 'lifetime')
  return {
    code: text(code),
    name: text(name),
    clicks: count(clicks),
    paidCustomers: count(paidCustomers),
    earnedStars: amount(earnedStars),
  }
}

function readLevel(value: unknown) {
  const { depth, rateBps, earnedStars, scope } = record(value)
  oneOf(scope, 'lifetime')
  return { depth: oneOf(depth, 1, 2, 3), rateBps: count(rateBps, 10_000), earnedStars: amount(earnedStars) }
}

function readAll(value: unknown, days: PartnerDays): PartnerSnapshot {
  const fields = record(value)
  oneOf(fields.schemaVersion, 1)
  oneOf(fields.source, 'live')
  const rubPerStar = text(fields.rubPerStar)
  must(/^\d{1,6}(?:\.\d{1,8})?$/.test(rubPerStar) && Number(rubPerStar) > 0)

  const period = readPeriod(fields.period, days)
  const metrics = record(fields.metrics)
  const balance = record(fields.balance)
  const links = record(fields.links)
  const webhooks = record(fields.webhooks)
  const policy = readPolicy(fields.policy)
  const earnedStars = amount(metrics.earnedStars)
  const campaigns = list(fields.campaigns, readCampaign, 0, 100)
  const levels = list(fields.levels, readLevel, 3)
  must(isEachOnce(campaigns.map(({ code }) => code)) && isEachOnce(levels.map(({ depth }) => depth)))
  return {
    currency: oneOf(fields.currency, 'XTR'),
    rubPerStar,
    period,
    metrics: {
      clicks: count(metrics.clicks),
      registrations: count(metrics.registrations),
      paidCustomers: count(metrics.paidCustomers),
      earnedStars,
    },
    balance: {
      availableStars: count(balance.availableStars),
      lifetimeEarnedStars: amount(balance.lifetimeEarnedStars),
      ...optional(balance, 'reconciliationStars', count),
    },
    daily: readDaily(fields.daily, period, earnedStars),
    services: readServices(fields.services, policy.services),
    campaigns,
    levels,
    links: { tracking: link(links.tracking), invite: link(links.invite), ...optional(links, 'cabinet', link) },
    webhooks: {
      url: text(webhooks.url, 2048),
      events: list(webhooks.events, (entry) => text(entry), 0, 24),
      macros: list(webhooks.macros, (entry) => text(entry), 0, 24),
      available: oneOf(webhooks.availability, 'available', 'unavailable') === 'available',
      ...optional(webhooks, 'managementUrl', link),
    },
    policy,
    updatedAt: utcTime(fields.updatedAt),
  }
}

/** Takes an answer whole or not at all: one wrong figure makes all of them doubtful. */
export function validatePartnerSnapshot(value: unknown, days: PartnerDays): PartnerSnapshot | null {
  try {
    return readAll(value, days)
  } catch {
    return null
  }
}
