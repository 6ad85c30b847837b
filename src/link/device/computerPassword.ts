import { bareJid } from '@/core/jid'
import { platformBridge } from '@/core/platform/bridgeTypes'
import {
  dropLegacyPin,
  enrolledLinkHash,
  loadEnrollment,
  readEnrollment,
  readLegacyLinkPin,
  writeEnrollment,
} from '@/link/device/enrollment'
import { hashLinkPin, newComputerPassword } from '@/link/device/passwordProof'
import { isLinkPin } from '@/link/device/pinHash'

/** Whether the caller's account and screen are still there. */
type Current = () => boolean

/**
 * Gives the computer a new password. False when it can't have this one, the storage refuses, or somebody else changed
 * it meanwhile. Rejects when the shell fails to encrypt it.
 */
export async function changeEnrolledPassword(owner: string, password: string, current: Current): Promise<boolean> {
  const bridge = platformBridge()
  const before = readEnrollment(owner)
  if (!current() || !before || !isLinkPin(password) || !bridge?.linkSealPassword) return false
  const [hash, sealed] = await Promise.all([hashLinkPin(password), bridge.linkSealPassword(owner, password)])
  const now = readEnrollment(owner)
  if (!current() || !sealed || typeof sealed !== 'string') return false
  if (!now || now.id !== before.id || now.hash !== before.hash) return false
  try {
    writeEnrollment(owner, { ...now, hash, sealed })
  } catch {
    return false
  }
  dropLegacyPin(owner)
  return true
}

/** The password for the owner to read; empty when this device can't tell. */
export async function revealEnrolledPassword(owner: string, current: Current): Promise<string> {
  const bridge = platformBridge()
  const sealed = readEnrollment(owner)?.sealed
  if (!current() || !sealed || !bridge?.linkOpenPassword) return ''
  const password: unknown = await bridge.linkOpenPassword(owner, sealed)
  const unchanged = current() && readEnrollment(owner)?.sealed === sealed
  return unchanged && typeof password === 'string' && isLinkPin(password) ? password : ''
}

interface Creation {
  current: Current
  running: Promise<unknown>
}
const creations = new Map<string, Creation>()
const settled = ({ running }: Creation) => running.catch(() => {})

/** Gives the account its number, and on a desktop computer its first password. Rejects when the shell fails. */
export async function initializeLinkEnrollment(jid: string, mayCreate: boolean, current: Current): Promise<void> {
  if (!current()) return
  const owner = bareJid(jid)
  const enrollment = loadEnrollment(owner)
  if (enrollment?.hash) dropLegacyPin(owner)
  if (!enrollment || enrollment.hash || !mayCreate) return

  const earlier = creations.get(owner)
  if (earlier?.current()) {
    await settled(earlier)
    if (!current() || enrolledLinkHash(owner)) return
    const other = creations.get(owner)
    if (other && other !== earlier && other.current()) {
      await settled(other)
      return
    }
  }
  const password = (enrollment.legacy && readLegacyLinkPin()) || newComputerPassword()
  const creation: Creation = { current, running: changeEnrolledPassword(owner, password, current) }
  creations.set(owner, creation)
  try {
    await creation.running
  } finally {
    if (creations.get(owner) === creation) creations.delete(owner)
  }
}
