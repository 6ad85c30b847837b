/*
 * Checks the Link record of an account on this device: its number, the hash and sealed copy of its
 * password, and the proofs made from that hash. The records live in `localStorage`, which is
 * emptied before each test, and a fake desktop shell on `window` seals and opens passwords. The
 * tests go through the public functions and then look at what the storage holds. Several steps
 * depend on what the storage held before the first call, because reading a number also creates the
 * record.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  changeEnrolledPassword,
  initializeLinkEnrollment,
  revealEnrolledPassword,
} from '@/link/device/computerPassword'
import { formatDeviceNumber, newDeviceNumber, normalizeDeviceNumber } from '@/link/device/deviceNumber'
import {
  enableEnrolledPassword,
  enrolledLinkHash,
  enrolledLinkId,
  enrolledPasswordEnabled,
} from '@/link/device/enrollment'
import {
  constantTimeEqual,
  hashLinkPin,
  linkPinProof,
  newComputerPassword,
  newLinkNonce,
  pinHashProof,
} from '@/link/device/passwordProof'
import { parsePinHash } from '@/link/device/pinHash'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const always = () => true

/** What matters is that nobody reads the password in the storage. */
const shell = {
  linkSealPassword: vi.fn((owner: string, password: string) => Promise.resolve(btoa(`${owner}:${password}`))),
  // Opens only what was sealed for the same owner: "anna…:654321" gives "654321" to Anna and an
  // empty text to anyone else.
  linkOpenPassword: (owner: string, sealed: string) =>
    Promise.resolve(atob(sealed).startsWith(`${owner}:`) ? atob(sealed).slice(owner.length + 1) : ''),
}

beforeEach(() => {
  localStorage.clear()
  // A copy, so that a test can delete the shell from `window`. The mock inside is still the shared
  // one.
  window.tremzorchat = { ...shell }
})
afterEach(() => {
  delete window.tremzorchat
  // Forgets the calls but keeps the implementation; otherwise `toHaveBeenCalledOnce` would count
  // the seals of earlier tests.
  shell.linkSealPassword.mockClear()
})

test('numbers are nine digits, however they are typed, and never begin with 0', () => {
  expect(normalizeDeviceNumber(' 123-456 789')).toBe('123456789')
  for (const wrong of ['12345678', '1234567890', '12345678a', '']) expect(normalizeDeviceNumber(wrong)).toBeNull()
  expect(formatDeviceNumber('123456789')).toBe('123 456 789')
  // Two digits are no number, so the text comes back as it was typed.
  expect(formatDeviceNumber('12')).toBe('12')
  // Zero bytes give only zeros as digits. The first one is then replaced by 1 + 0 % 9 = 1, and the
  // rest stay 0.
  const zeros = (length: number) => new Uint8Array(length)
  expect([newDeviceNumber(zeros), newComputerPassword(zeros)]).toEqual(['100000000', '10000000'])
})

test('the right password proves itself, another one does not', async () => {
  const stored = await hashLinkPin('123456')
  const { iter, salt } = parsePinHash(stored)!
  const nonce = newLinkNonce()
  // The stored hash is itself the signing key. The typed password, stretched with the same salt
  // and iterations, gives the same key and so the same proof.
  const expected = await pinHashProof(stored, nonce)
  expect(expected).toMatch(/^[0-9a-f]{64}$/)
  expect(await linkPinProof('123456', iter, salt, nonce)).toBe(expected)
  expect(await linkPinProof('123457', iter, salt, nonce)).not.toBe(expected)
  // Lengths 64 and 65 already differ: 64 ^ 65 = 1, and no later step can clear that bit.
  expect(constantTimeEqual(expected!, `${expected}0`)).toBe(false)
  expect(await linkPinProof('12345', iter, salt, nonce)).toBeNull()
  // One below the minimum of 10 000, so the answer is null before any key is derived.
  expect(await linkPinProof('123456', 9999, salt, nonce)).toBeNull()
  await expect(hashLinkPin('12345a')).rejects.toThrow('PIN – от 6 до 12 цифр')
  for (const wrong of [stored.replace('150000', '9999'), stored.toUpperCase(), 'pbkdf2$150000', ''])
    expect(parsePinHash(wrong)).toBeNull()
})

test('an account keeps its number; a damaged record gets a new one', () => {
  const number = enrolledLinkId(`${anna}/phone`)
  expect(enrolledLinkId(anna)).toBe(number)
  expect(enrolledLinkId('anna')).toBeNull()
  // The id isn't nine digits, so the whole record counts as none and a new one is written over it.
  localStorage.setItem(`tremzor.link.enrollment.${anna}`, '{"id":"12"}')
  expect(enrolledLinkId(anna)).toMatch(/^[1-9]\d{8}$/)

  const setItem = () => {
    throw new Error('full')
  }
  vi.stubGlobal('localStorage', { getItem: () => null, setItem })
  expect(enrolledLinkId(boris)).toBeNull()
  // Must happen before the next test: `beforeEach` calls `clear`, which the stub doesn't have.
  vi.unstubAllGlobals()
})

test('a computer gets one password, whoever asks first, and nobody finds it in the storage', async () => {
  // Both calls start before either has finished; a second seal would mean a second password.
  await Promise.all([initializeLinkEnrollment(anna, true, always), initializeLinkEnrollment(anna, true, always)])
  expect(shell.linkSealPassword).toHaveBeenCalledOnce()
  const password = await revealEnrolledPassword(anna, always)
  expect(password).toMatch(/^[1-9]\d{7}$/)
  expect(localStorage.getItem(`tremzor.link.enrollment.${anna}`)).not.toContain(password)

  // The setting counts only for a record marked `legacy`, and this one is new.
  expect(enrolledPasswordEnabled(anna, true)).toBe(false)
  expect(enableEnrolledPassword(anna, true)).toBe(true)
  // Once the record has its own answer, the setting no longer matters.
  expect(enrolledPasswordEnabled(anna, false)).toBe(true)
  expect(enableEnrolledPassword(boris, true)).toBe(false)
})

test('a password is changed by one at a time, and only into a possible one', async () => {
  await initializeLinkEnrollment(anna, true, always)
  const first = enrolledLinkHash(anna)
  // Five digits, thirteen digits and a letter: just outside the allowed 6 to 12 digits.
  for (const wrong of ['12345', '1234567890123', '12345a'])
    expect(await changeEnrolledPassword(anna, wrong, always)).toBe(false)
  expect(enrolledLinkHash(anna)).toBe(first)
  // Which of the two wins is left open; just one may report success.
  const both = ['111111', '222222'].map((password) => changeEnrolledPassword(anna, password, always))
  expect((await Promise.all(both)).filter(Boolean)).toHaveLength(1)

  delete window.tremzorchat
  expect(await changeEnrolledPassword(anna, '333333', always)).toBe(false)
  await initializeLinkEnrollment(boris, false, always)
  expect(enrolledLinkHash(boris)).toBe('')
})

test('one account takes over what older versions kept, and the readable password goes', async () => {
  const old = await hashLinkPin('654321')
  const readable = ['tremzor.link.pin', 'tremzor.link.password', 'tremzor.link.sessions']
  localStorage.setItem('tremzor.link.deskId', '123456789')
  // Without an old hash, the readable password has to stay until a new hash is in the record:
  // `dropLegacyPin` does nothing before that.
  for (const key of readable) localStorage.setItem(key, '654321')
  await initializeLinkEnrollment(anna, true, always)
  expect(enrolledLinkId(anna)).toBe('123456789')
  expect(await revealEnrolledPassword(anna, always)).toBe('654321')
  expect(enrolledPasswordEnabled(anna, true)).toBe(true)
  // Anna is stored as the owner of the old number, so Boris gets a fresh one.
  expect(enrolledLinkId(boris)).not.toBe('123456789')
  expect(readable.map((key) => localStorage.getItem(key))).toEqual([null, null, null])

  // Also removes the note of who took the old number, so Anna can take it over again.
  localStorage.clear()
  localStorage.setItem('tremzor.link.deskId', '123456789')
  localStorage.setItem('tremzor.link.pinHash', old)
  for (const key of readable) localStorage.setItem(key, '654321')
  await initializeLinkEnrollment(anna, true, always)
  expect(enrolledLinkHash(anna)).toBe(old)
  // The old hash is taken as it is, and no password can be read back from a hash, so there is
  // nothing to show.
  expect(await revealEnrolledPassword(anna, always)).toBe('')
  expect(readable.map((key) => localStorage.getItem(key))).toEqual([null, null, null])
})
