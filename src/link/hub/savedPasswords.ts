import { decryptSecret, encryptSecret } from '@/core/account/secretSeal'
import { fromBase64, toBase64 } from '@/core/bytes'
import { isRecord } from '@/core/json'
import { writeItem } from '@/core/storedItem'
import { changeNotice } from '@/link/changeNotice'
import { isLinkPin } from '@/link/device/pinHash'
import { readStoredEntries } from '@/link/storedForms'

/**
 * The password that last opened each computer, encrypted, so that one press connects again. Shared by all accounts here.
 */

const STORAGE_KEY = 'tremzor.link.peerPins'

const changes = changeNotice()
export const subscribePeerPins = changes.subscribe
export const peerPinsVersion = changes.version

/** The latest wish for each number: a slow one must not undo it. */
const wishes = new Map<string, object>()

const readAll = () => readStoredEntries(STORAGE_KEY)

function write(change: (pins: Map<string, unknown>) => void): void {
  const pins = readAll()
  change(pins)
  writeItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(pins))) // if not, it is asked for again
  changes.tell()
}

export const hasPeerPin = (number: string): boolean => readAll().has(number)

/** The saved password; empty when there is none that can be read. */
export async function readPeerPin(number: string): Promise<string> {
  const stored = readAll().get(number)
  if (typeof stored === 'string' && isLinkPin(stored)) {
    await savePeerPin(number, stored) // older versions kept it readable
    return stored
  }
  if (!isRecord(stored) || typeof stored.iv !== 'string' || typeof stored.data !== 'string') return ''
  try {
    const pin = await decryptSecret({ iv: fromBase64(stored.iv), data: fromBase64(stored.data) })
    return pin !== undefined && isLinkPin(pin) ? pin : ''
  } catch {
    return ''
  }
}

export async function savePeerPin(number: string, pin: string): Promise<void> {
  if (!number || !isLinkPin(pin)) return
  const wish = {}
  wishes.set(number, wish)
  try {
    const { iv, data } = await encryptSecret(pin)
    if (wishes.get(number) === wish) write((pins) => pins.set(number, { iv: toBase64(iv), data: toBase64(data) }))
  } catch {
    // Nothing is stored that others could read.
  }
}

/** The computer has another password by now. One that was mistyped leaves the saved one alone. */
export async function forgetWrongPin(number: string, pin: string): Promise<void> {
  if (pin && (await readPeerPin(number)) === pin) forgetPeerPin(number)
}

export function forgetPeerPin(number: string): void {
  wishes.delete(number)
  if (hasPeerPin(number)) write((pins) => pins.delete(number))
}
