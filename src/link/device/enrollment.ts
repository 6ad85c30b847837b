import { itemsCopy } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { readItem } from '@/core/storedItem'
import { isLinkDeviceNumber, newDeviceNumber } from '@/link/device/deviceNumber'
import { isLinkPin, parsePinHash } from '@/link/device/pinHash'

/** What an account is to Link on this device. It outlives sign-outs: its contacts know the number. */
interface LinkEnrollment {
  /** The device number. */
  id: string
  /** Of the computer password. */
  hash?: string
  /** The password as the desktop shell encrypted it, to show it to the owner. */
  sealed?: string
  /** It took over the password that older versions kept for the whole device. */
  legacy?: true
  /** Whether the password opens this computer. */
  allowPassword?: boolean
}

const KEY = 'tremzor.link.enrollment.'
const LEGACY_OWNER_KEY = `${KEY}legacyOwner`
const LEGACY_ID_KEY = 'tremzor.link.deskId'
const LEGACY_HASH_KEY = 'tremzor.link.pinHash'
const LEGACY_PIN_KEYS = ['tremzor.link.pin', 'tremzor.link.password']

const isText = (value: unknown): value is string => typeof value === 'string'

function parseEnrollment(text: string | null): LinkEnrollment | null {
  const { id, hash, sealed, legacy, allowPassword } = recordOf(parseJson(text ?? ''))
  if (!isLinkDeviceNumber(id)) return null
  return {
    id,
    ...(isText(hash) && { hash }),
    ...(isText(sealed) && { sealed }),
    ...(legacy === true && { legacy }),
    ...(typeof allowPassword === 'boolean' && { allowPassword }),
  }
}

/** Without making one. */
export const readEnrollment = (owner: string): LinkEnrollment | null => parseEnrollment(readItem(KEY + owner))

/** Who has used Link on this device. */
export const enrolledAccounts = (): string[] =>
  Object.keys(localStorage).flatMap((key) => (key.startsWith(KEY) && key.includes('@') ? key.slice(KEY.length) : []))

/** A password that was switched off or changed mustn't open the computer again. The number in use stays. */
const copy = itemsCopy('tremzor.link.enrollments', KEY, (key, text) => {
  const inUse = parseEnrollment(localStorage.getItem(key))
  if (inUse && inUse.id === parseEnrollment(text)?.id) localStorage.setItem(key, text)
})

/** Throws when the storage refuses it. */
export function writeEnrollment(owner: string, enrollment: LinkEnrollment): void {
  localStorage.setItem(KEY + owner, JSON.stringify(enrollment))
  copy.save(true)
}

/** The password that older versions kept readable. */
export const readLegacyLinkPin = (): string =>
  LEGACY_PIN_KEYS.map((key) => localStorage.getItem(key) ?? '').find(isLinkPin) ?? ''

/** Once the account that took the older password over has its hash, nobody needs the readable one. */
export function dropLegacyPin(owner: string): void {
  const enrollment = readEnrollment(owner)
  if (!enrollment?.legacy || !enrollment.hash || localStorage.getItem(LEGACY_OWNER_KEY) !== owner) return
  for (const key of [...LEGACY_PIN_KEYS, 'tremzor.link.sessions']) localStorage.removeItem(key)
}

/** The first account after an update keeps the number that the device had. */
function takeLegacyDevice(owner: string): LinkEnrollment | null {
  const id = localStorage.getItem(LEGACY_ID_KEY)
  const legacyOwner = localStorage.getItem(LEGACY_OWNER_KEY)
  if (!isLinkDeviceNumber(id) || (legacyOwner && legacyOwner !== owner)) return null
  if (!legacyOwner) localStorage.setItem(LEGACY_OWNER_KEY, owner)
  const hash = localStorage.getItem(LEGACY_HASH_KEY) ?? ''
  const hasHash = parsePinHash(hash) !== null
  return { id, ...(hasHash && { hash }), ...((hasHash || readLegacyLinkPin()) && { legacy: true }) }
}

/** The account's record, made when there is none; null when the storage refuses. */
export function loadEnrollment(owner: string): LinkEnrollment | null {
  if (!owner.includes('@')) return null
  const known = readEnrollment(owner)
  if (known) return known
  try {
    writeEnrollment(owner, takeLegacyDevice(owner) ?? { id: newDeviceNumber() })
    dropLegacyPin(owner)
  } catch {
    return null
  }
  return readEnrollment(owner)
}

/** This device's number for the account; asking for it makes one. */
export const enrolledLinkId = (jid: string): string | null => loadEnrollment(bareJid(jid))?.id ?? null

export const enrolledLinkHash = (jid: string): string => readEnrollment(bareJid(jid))?.hash ?? ''

/** Whether the owner lets people in by password. `setting`: what older versions asked, the setting `linkOpen`. */
export function enrolledPasswordEnabled(jid: string, setting: boolean): boolean {
  const enrollment = readEnrollment(bareJid(jid))
  return enrollment?.allowPassword ?? (enrollment?.legacy === true && setting)
}

/** False when there is no password, or the storage refuses. */
export function enableEnrolledPassword(jid: string, enabled: boolean): boolean {
  const owner = bareJid(jid)
  const enrollment = readEnrollment(owner)
  if (!enrollment?.hash) return false
  const next = { ...enrollment, allowPassword: enabled }
  try {
    writeEnrollment(owner, next)
    return true
  } catch {
    if (enabled) return false
  }
  try {
    // A full storage mustn't keep the door open: without the password's own copy, which only shows it, there is room.
    writeEnrollment(owner, { ...next, sealed: undefined })
    return true
  } catch {
    return false
  }
}
