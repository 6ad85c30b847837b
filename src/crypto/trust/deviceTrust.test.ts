import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { useSettings } from '@/core/settings/settingsStore'
import {
  adoptVerifiedDevice,
  canEncryptToDevice,
  isRefusedWriting,
  isVerifiedRosterDevice,
  listDeviceTrust,
  noteListed,
  pinDeviceIdentity,
  resolveDeviceTrust,
  seedDeviceBaseline,
  setDeviceTrust,
  verifiedDevice,
  wasOffList,
} from '@/crypto/trust/deviceTrust'
import { fingerprintFromPubB64 } from '@/crypto/trust/fingerprint'
import { hasConfirmedDevice } from '@/crypto/trust/trustMap'

/** Presented keys live as long as the page, so every test meets somebody new. */
let jid = ''
let people = 0
const trustMap = () => useSettings.getState().omemoDeviceTrust
const settle = (omemoDeviceTrust: Record<string, string>, omemoBlindTrust = true) =>
  useSettings.getState().patch({ omemoDeviceTrust, omemoBlindTrust })

/** The published form: a type byte and 32 equal bytes. */
const key = (byte: number) => toBase64(Uint8Array.of(5, ...Array<number>(32).fill(byte)))
const print = (byte: number) => byte.toString(16).padStart(2, '0').repeat(32)

beforeEach(() => {
  jid = `bob${++people}@kavinta.test`
  settle({})
})

describe('a device list', () => {
  test('is the baseline once; a later device is new, whatever blind trust says', () => {
    seedDeviceBaseline(`${jid}/phone`, [11, 12, 12, 0])
    seedDeviceBaseline(jid, [11, 12, 13])
    expect(trustMap()).toEqual({ [`roster:${jid}:11`]: 'blind', [`roster:${jid}:12`]: 'blind' })
    expect(canEncryptToDevice(jid, 11)).toBe(true)
    expect(resolveDeviceTrust(jid, 13)).toEqual({
      level: 'untrusted',
      allowEncrypt: false,
      allowDecrypt: false,
      reason: 'new_device',
    })
  })

  test('gives way to the devices that were known by their keys', () => {
    pinDeviceIdentity(jid, 11, key(1))
    seedDeviceBaseline(jid, [11, 66])
    expect(resolveDeviceTrust(jid, 66).reason).toBe('new_device')
  })
})

describe('a presented key', () => {
  test.each([
    { blind: true, allowEncrypt: true },
    { blind: false, allowEncrypt: false },
  ])('is trusted at first use only with blind trust $blind', ({ blind, allowEncrypt }) => {
    settle({}, blind)
    expect(pinDeviceIdentity(jid, 11, key(1))).toBe(true)
    expect(resolveDeviceTrust(jid, 11)).toEqual({
      level: blind ? 'blind' : 'untrusted',
      allowEncrypt,
      allowDecrypt: true,
    })
  })

  test('that changed blocks the device for both directions until the old one is back', () => {
    pinDeviceIdentity(jid, 11, key(1))
    setDeviceTrust(jid, 11, 'verified')
    expect(pinDeviceIdentity(jid, 11, key(2))).toBe(false)
    expect(resolveDeviceTrust(jid, 11)).toMatchObject({ allowDecrypt: false, reason: 'identity_changed' })
    expect(verifiedDevice(jid, 11)).toBeNull()
    expect(() => setDeviceTrust(jid, 11, 'verified')).toThrow('Ключ устройства изменился.')
    expect(hasConfirmedDevice(jid)).toBe(true)
    setDeviceTrust(jid, 11, 'untrusted')
    expect(trustMap()[`${jid}:11:fp:${print(1)}`]).toBe('untrusted')
    expect(hasConfirmedDevice(jid)).toBe(true) // or his other devices would get what was meant for this one
  })

  test('takes over a level from before it was known, but never "verified"', () => {
    settle({ [`${jid}:11`]: 'verified', '12': 'untrusted' })
    pinDeviceIdentity(jid, 11, key(1))
    pinDeviceIdentity(jid, 12, key(2))
    expect(trustMap()).toEqual({ [`${jid}:11:fp:${print(1)}`]: 'blind', [`${jid}:12:fp:${print(2)}`]: 'untrusted' })
  })

  test.each(['not base64!', toBase64(new Uint8Array(31)), toBase64(new Uint8Array(33))])('is refused: %s', (bad) => {
    expect(pinDeviceIdentity(jid, 11, bad)).toBe(false)
    expect(trustMap()).toEqual({})
  })
})

describe('verifying', () => {
  test('needs the key, and the fingerprint that the user saw', () => {
    expect(() => setDeviceTrust(jid, 11, 'verified')).toThrow('Сначала загрузите отпечаток устройства.')
    pinDeviceIdentity(jid, 11, key(0xab))
    expect(() => setDeviceTrust(jid, 11, 'verified', { expectedFingerprint: print(1) })).toThrow('Отпечаток устройства')
    setDeviceTrust(jid, 11, 'verified', { expectedFingerprint: fingerprintFromPubB64(key(0xab)) })
    expect(verifiedDevice(jid, 11)).toEqual({ id: 11, fingerprint: print(0xab) })
  })

  test('is the way of a new device onto the roster', () => {
    seedDeviceBaseline(jid, [11])
    pinDeviceIdentity(jid, 13, key(3))
    expect(canEncryptToDevice(jid, 13)).toBe(false)
    setDeviceTrust(jid, 13, 'verified')
    expect(trustMap()[`roster:${jid}:13`]).toBe('verified')
    expect(canEncryptToDevice(jid, 13)).toBe(true)
  })

  test('without a place on the roster is made good once the device shows that key again', () => {
    settle({ [`${jid}:13:fp:${print(3)}`]: 'verified', [`roster:${jid}:11`]: 'blind' })
    expect(isVerifiedRosterDevice(jid, 13)).toBe(true)
    expect(adoptVerifiedDevice(jid, 13)).toBe(false)
    pinDeviceIdentity(jid, 13, key(3))
    expect(adoptVerifiedDevice(jid, 13)).toBe(true)
    expect(isVerifiedRosterDevice(jid, 13)).toBe(false)
  })
})

test.each([
  { device: 'known', known: [11, 13], earlier: false },
  { device: 'never trusted', known: [13], earlier: true },
])('what a refused device wrote shows and is marked, but for what a $device one wrote while trusted', (is) => {
  seedDeviceBaseline(jid, is.known)
  pinDeviceIdentity(jid, 11, key(1))
  const marked = () => [-1, 1].map((ms) => isRefusedWriting(jid, 11, Date.now() + ms * 1000))
  expect(marked()).toEqual([false, false])
  setDeviceTrust(jid, 11, 'untrusted')
  expect(resolveDeviceTrust(jid, 11)).toEqual({ level: 'untrusted', allowEncrypt: false, allowDecrypt: true })
  expect(marked()).toEqual([is.earlier, true])
  expect(isRefusedWriting(jid, 12, Date.now() + 1000)).toBe(false)
  setDeviceTrust(jid, 11, 'verified')
  expect(marked()).toEqual([false, false])
})

test('a device was off the list when it was, however often the list changes afterwards', () => {
  vi.useFakeTimers({ now: 1_800_000_000_000 })
  onTestFinished(() => void vi.useRealTimers())
  seedDeviceBaseline(jid, [11, 12])
  const at = (ms: number, ids: number[]) => {
    vi.setSystemTime(1_800_000_000_000 + ms)
    return noteListed(jid, ids, [11, 12])
  }
  const wasOff = (ms: number) => wasOffList(jid, 11, 1_800_000_000_000 + ms)
  at(0, [11, 12])
  at(100, [12])
  expect([50, 150].map(wasOff)).toEqual([false, true])
  expect(at(200, [11, 12])).toEqual([11])
  at(300, [12])
  at(400, [11, 12])
  expect([50, 150, 250, 350, 450].map(wasOff)).toEqual([false, true, false, true, false])
  for (let n = 0; n < 40; n++) at(1000 + n, n % 2 ? [11, 12] : [12])
  expect([50, 150, 350, 2000].map(wasOff)).toEqual([false, true, true, false])
  expect(trustMap()[`off:${jid}:11`]!.length).toBeLessThan(250)
})

test('an unknown device is remembered only when asked to', () => {
  expect(resolveDeviceTrust(jid, 11, { recordUnknown: false }).level).toBe('blind')
  expect(trustMap()).toEqual({})
  resolveDeviceTrust(jid, 11)
  expect(trustMap()).toEqual({ [`${jid}:11`]: 'blind' })
  settle({}, false)
  expect(resolveDeviceTrust(jid, 11)).toEqual({ level: 'undecided', allowEncrypt: false, allowDecrypt: true })
})

test('lists one entry for each device, with those of the oldest form', () => {
  settle({
    [`${jid}:30`]: 'blind',
    [`${jid}:7:fp:${print(1)}`]: 'verified',
    [`${jid}:7`]: 'untrusted',
    [`roster:${jid}:9`]: 'blind',
    [`${jid}:007`]: 'blind',
    'else@kavinta.test:8': 'blind',
    '12': 'untrusted',
  })
  expect(listDeviceTrust(jid).map(({ deviceId, level }) => [deviceId, level])).toEqual([
    [7, 'verified'],
    [12, 'untrusted'],
    [30, 'blind'],
  ])
})
