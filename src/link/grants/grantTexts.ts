/*
 * Holds the Russian words for grant modes, durations and audit events, and formats a grant's time.
 */
import type { TrustedMode } from '@/link/frames/packetBodies'
import type { GrantEvent } from '@/link/grants/grantRules'

export const GRANT_MODE_TITLES: Record<TrustedMode, string> = {
  view: 'Только просмотр',
  control: 'Экран, мышь и клавиатура',
}

/**
 * All of them stay below the 30 days that validateTrustedGrant allows.
 */
export const GRANT_DURATIONS = [
  { hours: 1, title: 'На 1 час' },
  { hours: 24, title: 'На 24 часа' },
  { hours: 168, title: 'На 7 дней' },
]

export const GRANT_EVENT_TITLES: Record<GrantEvent, string> = {
  granted: 'Выдан',
  revoked: 'Отозван',
  connected: 'Допуск',
}

/**
 * Built once and shared; it uses the computer's own time zone.
 */
const clock = new Intl.DateTimeFormat('ru', { dateStyle: 'short', timeStyle: 'short' })
export const grantTime = (at: number): string => clock.format(at)
