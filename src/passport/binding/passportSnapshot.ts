import { announce } from '@/core/appBus'
import { isRecord, recordOf } from '@/core/json'
import {
  parseRecord,
  passportOwner,
  readOwnerValue,
  SNAPSHOT,
  writeOwnerValue,
} from '@/passport/binding/accountRecords'
import { readPassportSession, savePassportSession } from '@/passport/binding/passportToken'

/** What a bot knows of the user. */
export interface ServiceRecord {
  title: string
  stats: readonly { label: string; value: string }[]
  items: readonly { title: string; meta: string; at: string }[]
  bot: string
  updatedAt: string
}

export interface PassportSnapshot {
  telegram: { id: number; username: string }
  services: ReadonlyMap<string, ServiceRecord>
  updatedAt: string
}

const CACHE_VERSION = 1

function text(value: unknown, limit: number): string {
  if (typeof value === 'string') return value.slice(0, limit)
  return typeof value === 'number' && Number.isFinite(value) ? String(value) : ''
}

const entries = (value: unknown, limit: number): Record<string, unknown>[] =>
  (Array.isArray(value) ? value.slice(0, limit) : []).map(recordOf)

function parseService(key: string, value: Record<string, unknown>): ServiceRecord {
  return {
    title: text(value.title, 60) || key,
    stats: entries(value.stats, 24)
      .map((stat) => ({ label: text(stat.label, 60), value: text(stat.value, 120) }))
      .filter(({ label }) => label),
    items: entries(value.items, 50)
      .map((item) => ({ title: text(item.title, 120), meta: text(item.meta, 120), at: text(item.at, 40) }))
      .filter(({ title }) => title),
    bot: text(value.bot, 24),
    updatedAt: text(value.updatedAt, 40),
  }
}

/** Takes from a relay's answer what can be shown. */
export function parseSnapshot(value: unknown): PassportSnapshot | null {
  if (!isRecord(value)) return null
  const services = new Map<string, ServiceRecord>()
  for (const [key, service] of Object.entries(recordOf(value.services)))
    if (/^[a-z][a-z\d-]{1,23}$/.test(key) && isRecord(service)) services.set(key, parseService(key, service))
  const telegram = recordOf(value.telegram)
  return {
    telegram: { id: Number(text(telegram.id, 32)) || 0, username: text(telegram.username, 32) },
    services,
    updatedAt: text(value.updatedAt, 40),
  }
}

export function saveSnapshot(snapshot: PassportSnapshot): void {
  const owner = passportOwner()
  const { token } = readPassportSession()
  if (!owner || !token) return
  if (!readPassportSession().snapshotGeneration) savePassportSession(token)
  const { snapshotGeneration: generation } = readPassportSession()
  if (!generation || passportOwner() !== owner) return
  const stored = { ...snapshot, services: Object.fromEntries(snapshot.services) }
  writeOwnerValue(SNAPSHOT, JSON.stringify({ cacheVersion: CACHE_VERSION, generation, snapshot: stored }))
  announce('tremzor-passport-snapshot')
}

let read: { stored: string; record: Record<string, unknown>; snapshot: PassportSnapshot | null } | undefined

/** The last data of the bots, as long as it belongs to the stored token. */
export function getSnapshot(): PassportSnapshot | null {
  const { token, snapshotGeneration } = readPassportSession()
  const stored = readOwnerValue(SNAPSHOT)
  if (!token || !snapshotGeneration || stored === null) return null
  if (read?.stored !== stored) {
    const record = parseRecord(stored) ?? {}
    read = { stored, record, snapshot: parseSnapshot(record.snapshot) }
  }
  const { cacheVersion, generation } = read.record
  return cacheVersion === CACHE_VERSION && generation === snapshotGeneration ? read.snapshot : null
}
