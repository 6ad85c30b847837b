/*
 * Tests pairing codes, the sealed frames that paired devices exchange, and the rules for the
 * packets inside. Most tests begin with `pairThem`, seal a packet as Anna with `sealedMessage` and
 * open it as Boris with `open` or `opened`. Pairs are kept per account and device number, so both
 * sides live in one store. A frame opens only once, which is why the tests seal a new one for
 * almost every attempt.
 */
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { toBase64Url } from '@/core/bytes'
import { log } from '@/core/log/logger'
import { tries } from '@/core/testing/tries'
import { openLinkFrame, pairOfOpenedLinkFrame } from '@/link/frames/openFrame'
import { type LinkPacket, parseLinkElement } from '@/link/frames/packet'
import { linkBodyChallenge, linkBodyDenyReason, linkBodyFindsWindows, linkBodyWant } from '@/link/frames/packetBodies'
import { sealLinkFrame } from '@/link/frames/sealFrame'
import { isPairAwaited } from '@/link/pairing/awaitedPairs'
import { getLinkPair, onLinkPairChange } from '@/link/pairing/pairCache'
import { acceptLinkCode, createLinkCode, parseLinkCode } from '@/link/pairing/pairingCode'
import { loadLinkPairs, revokeLinkPair } from '@/link/pairing/pairStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/* One program plays both devices: each has its own scope in the store. */

const anna = { jid: 'anna@kavinta.test', full: 'anna@kavinta.test/phone', number: '111111111' }
const boris = { jid: 'boris@kavinta.test', full: 'boris@kavinta.test/desk', number: '222222222' }

/**
 * Leaves a pair on both sides. The spaces and the line break around the code stand for careless
 * pasting, which must do no harm.
 */
async function pairThem(): Promise<string> {
  const code = await createLinkCode(anna.jid, anna.number, boris.jid, boris.number)
  await acceptLinkCode(boris.jid, boris.number, anna.jid, ` ${code}\n`)
  return code
}

beforeEach(async () => {
  // Only `Date` is replaced, so promises and real timers go on working. The clock stands still
  // until a test moves it, which makes the limits below exact to the second.
  vi.useFakeTimers({ toFake: ['Date'] })
  // A code can't be made where a pair already exists, so both directions have to go.
  await revokeLinkPair(anna.jid, anna.number, boris.jid)
  await revokeLinkPair(boris.jid, boris.number, anna.jid)
})
afterEach(() => vi.useRealTimers())
emptyDatabases()

/**
 * A valid packet unless `fields` spoils it. `ts` is read at each call, so it follows a clock that
 * a test has moved.
 */
const packet = (fields: Partial<LinkPacket> = {}): LinkPacket => ({
  action: 'hello',
  sid: 'sid123456',
  id: anna.number,
  kind: 'web',
  ts: Date.now(),
  body: '',
  ...fields,
})

/**
 * `to` goes both into the sealing and onto the message; the test of changed frames shows that the
 * two must agree.
 */
async function sealedMessage(fields?: Partial<LinkPacket>, to = boris.full): Promise<Element> {
  const { id, child } = await sealLinkFrame(anna.full, to, packet(fields))
  return xml('message', { type: 'chat', id, from: anna.full, to }, child)
}
const open = (message: Element) => openLinkFrame(message, boris.full, boris.number)
/**
 * Goes one step further than `open`: it also parses the packet inside. Null when the frame stayed
 * closed.
 */
const opened = async (message: Element) => {
  const link = (await open(message))?.getChild('link')
  return link ? parseLinkElement(link, Date.now()) : null
}

test('a device whose code nobody has taken yet counts as awaited until something comes from there', async () => {
  await createLinkCode(boris.jid, boris.number, anna.jid, anna.number)
  const pair = () => getLinkPair(boris.jid, anna.jid, boris.number)
  expect(isPairAwaited(pair())).toBe(true)
  await revokeLinkPair(boris.jid, boris.number, anna.jid)
  // The inner `createLinkCode` finishes first, since arguments are evaluated before the call.
  // Boris makes the code and Anna takes it.
  await acceptLinkCode(
    anna.jid,
    anna.number,
    boris.jid,
    await createLinkCode(boris.jid, boris.number, anna.jid, anna.number),
  )
  // Anna has taken the code, but Boris's side can't know that until a frame from her opens.
  expect(isPairAwaited(pair())).toBe(true)
  expect(await opened(await sealedMessage())).not.toBeNull()
  expect(isPairAwaited(pair())).toBe(false)
})

test('a code links both devices, once', async () => {
  const code = await pairThem()
  const [atAnna, atBoris] = [
    getLinkPair(anna.jid, boris.jid, anna.number),
    getLinkPair(boris.jid, anna.jid, boris.number),
  ]
  // The pair holds the number of the other device, as a number and not as text.
  expect(atAnna).toMatchObject({ id: 222222222 })
  expect(atBoris).toMatchObject({ id: 111111111, fingerprint: atAnna!.fingerprint })

  const refusal = 'Уже связанное устройство или недействительный код Линка'
  await expect(createLinkCode(anna.jid, anna.number, boris.jid, boris.number)).rejects.toThrow(refusal)
  // Boris has no pair now, yet the code stays refused: it was used up, and revoking the pair
  // doesn't revive it.
  await revokeLinkPair(boris.jid, boris.number, anna.jid)
  expect(getLinkPair(boris.jid, anna.jid, boris.number)).toBeNull()
  await expect(acceptLinkCode(boris.jid, boris.number, anna.jid, code)).rejects.toThrow(refusal)

  // Loading again must give the same pair that was there right after pairing.
  await loadLinkPairs(anna.jid, anna.number)
  expect(getLinkPair(anna.jid, boris.jid, anna.number)).toEqual(atAnna)

  const changed = vi.fn()
  const stop = onLinkPairChange(changed)
  // Account, device number and contact, one per line. Browsers send `storage` events only to other
  // tabs, so the test dispatches one itself.
  const newValue = [anna.jid, anna.number, boris.jid].join('\n')
  window.dispatchEvent(new StorageEvent('storage', { key: 'tremzor:link-pair-change', newValue }))
  stop()
  expect(changed).toHaveBeenCalledOnce()
  // This test revoked only Boris's side; the notice alone makes Anna's pair unreadable here.
  expect(getLinkPair(anna.jid, boris.jid, anna.number)).toBeNull()
})

test('a code is for one device, from one contact, and for ten minutes', async () => {
  const code = await createLinkCode(anna.jid, anna.number, boris.jid, boris.number)
  const elsewhere = 'Код Линка просрочен или предназначен для другого устройства'
  // Reading doesn't use a code up, so the same one can be tried with one wrong detail at a time.
  const read = (text = code, number = boris.number, peer = anna.jid) => parseLinkCode(text, boris.jid, number, peer)
  expect(read().seed).toHaveLength(32)
  expect(() => read(code, '333333333')).toThrow(elsewhere)
  expect(() => read(code, boris.number, 'carol@kavinta.test')).toThrow(elsewhere)
  expect(() => read(`${code}=`)).toThrow(elsewhere)
  expect(() => read('tre-link-2.AAAA')).toThrow('Недействительный код Линка')
  // Two minutes before the code was made: a code from the future is refused too.
  vi.setSystemTime(Date.now() - 2 * 60_000)
  expect(read).toThrow(elsewhere)
  // Counted from the clock already set back: -2 + 12 = 10 minutes after the making, and at exactly
  // ten the code is over.
  vi.setSystemTime(Date.now() + 12 * 60_000)
  expect(read).toThrow(elsewhere)
  await expect(createLinkCode(anna.jid, anna.number, anna.jid, boris.number)).rejects.toThrow('Проверьте контакт')
})

test('hostile codes are refused with a sentence, or name just these two devices', async () => {
  const code = await createLinkCode(anna.jid, anna.number, boris.jid, boris.number)
  // Either outcome is fine, as long as it is a proper one. A failed `expect` in the `try` is
  // caught as well, but its message doesn't match the pattern, so the test still fails.
  const tryCode = (text: string) => {
    try {
      const { sender, receiver, seed } = parseLinkCode(text, boris.jid, boris.number, anna.jid)
      expect([sender[0], receiver, seed.length]).toEqual([anna.jid, [boris.jid, boris.number], 32])
    } catch (error) {
      expect((error as Error).message).toMatch(/^(Недействительный код|Код) Линка/)
    }
  }
  // Replaces one character by up to three others. By chance it may put the same one back, and then
  // the code is rightly accepted.
  const damaged = fc
    .tuple(fc.nat(code.length - 1), fc.string({ maxLength: 3 }))
    .map(([at, text]) => code.slice(0, at) + text + code.slice(at + 1))
  // Well-formed JSON behind the right prefix gets past the decoding and so tries the checks of the
  // content.
  const payload = fc.json().map((json) => `tre-link-1.${toBase64Url(new TextEncoder().encode(json))}`)
  fc.assert(fc.property(fc.oneof(damaged, payload, fc.string()), tryCode), tries(200))
})

test('a sealed packet opens on the paired device, once, and nowhere else', async () => {
  await pairThem()
  const message = await sealedMessage({ body: '{"want":"222222222"}' })
  expect(message.toString()).not.toContain('hello')
  const rebuilt = await open(message)
  expect(parseLinkElement(rebuilt!.getChild('link')!, Date.now())).toMatchObject({ action: 'hello', id: anna.number })
  // The pair belongs to the rebuilt message that `open` returned; the sealed original has none.
  expect(pairOfOpenedLinkFrame(rebuilt!)).toEqual(getLinkPair(boris.jid, anna.jid, boris.number))
  expect(pairOfOpenedLinkFrame(message)).toBeNull()
  expect(await open(message)).toBeNull()

  // Sent to the bare address, so it can reach any device of Boris. The one without a pair fails to
  // open it, and that failure mustn't use it up for the paired one.
  const toAll = await sealedMessage({}, boris.jid)
  expect(await openLinkFrame(toAll, 'boris@kavinta.test/other', '333333333')).toBeNull()
  expect(await opened(toAll)).toMatchObject({ action: 'hello' })

  // Sealed while the pair existed but opened after it was revoked. Even the message opened earlier
  // loses its pair.
  const late = await sealedMessage()
  await revokeLinkPair(boris.jid, boris.number, anna.jid)
  expect(pairOfOpenedLinkFrame(rebuilt!)).toBeNull()
  expect(await open(late)).toBeNull()
})

test('whatever is changed on the way, the frame stays closed', async () => {
  await pairThem()
  const other = 'boris@kavinta.test/other'
  // Most entries spoil a single detail of the message or of its sealed child. The last one adds a
  // second sealed child, identical to the first.
  const changes: ((message: Element, child: Element) => void)[] = [
    (message) => (message.attrs.type = 'groupchat'),
    (message) => (message.attrs.from = 'carol@kavinta.test/phone'),
    (message) => (message.attrs.from = 'anna@kavinta.test/tablet'),
    (message) => (message.attrs.id = `paired-link-${crypto.randomUUID()}`),
    (message) => (message.attrs.to = other),
    (message, child) => (message.attrs.to = child.attrs.to = other),
    (_message, child) => (child.attrs.to = boris.jid),
    (_message, child) => (child.attrs.iv = 'AAAAAAAAAAAAAAAA'),
    (_message, child) => (child.children = [`${child.text().slice(0, -4)}AAAA`]),
    (_message, child) => (child.children = []),
    (message, child) => message.append(xml('paired-link', { ...child.attrs }, child.text())),
  ]
  for (const change of changes) {
    // A new frame for each change: one already opened would stay closed as a repeat, and the test
    // would prove nothing about the change.
    const message = await sealedMessage()
    change(message, message.getChild('paired-link')!)
    expect(await open(message), String(change)).toBeNull()
  }
})

test('a packet lives for a minute', async () => {
  await pairThem()
  const warn = vi.spyOn(log, 'warn')
  // Both are sealed at the same instant. One is opened 59 seconds later, the other 59 + 2 = 61
  // seconds later, just past the minute.
  const [young, old] = [await sealedMessage(), await sealedMessage()]
  vi.setSystemTime(Date.now() + 59_000)
  expect(await opened(young)).not.toBeNull()
  vi.setSystemTime(Date.now() + 2000)
  expect(await open(old)).toBeNull()
  expect(warn).toHaveBeenCalledWith('xmpp', 'Link packet outside time window', { differenceSeconds: -61 })
})

test('packets come out in the order in which they came in', async () => {
  await pairThem()
  const sids = Array.from({ length: 20 }, (_, at) => `sid00000${at}`)
  const messages = await Promise.all(sids.map((sid) => sealedMessage({ sid, body: 'x'.repeat(300) })))
  const order: (string | undefined)[] = []
  // All are opened at once and noted as they finish, so a frame that overtook an earlier one would
  // show up in `order`.
  await Promise.all(messages.map(async (message) => order.push((await opened(message))?.sid)))
  expect(order).toEqual(sids)
})

test('a packet keeps its rules', async () => {
  await pairThem()
  // These fail while sealing, before anything could be sent. The last body has 30 000 letters but
  // 60 000 bytes, as this letter takes two in UTF-8.
  const refused: Partial<LinkPacket>[] = [
    { action: 'offer' },
    { action: 'dance' as never },
    { sid: 'short' },
    { sid: 'with-dash' },
    { kind: 'tv' as never },
    { ts: Date.now() - 61_000 },
    { body: 'я'.repeat(30_000) },
  ]
  for (const fields of refused)
    await expect(sealedMessage(fields), JSON.stringify(fields).slice(0, 40)).rejects.toThrow('Недействительный сигнал')
  // The packet is well formed, but no pair exists for that device number, hence the different
  // error.
  await expect(sealedMessage({ id: '333333333' })).rejects.toThrow('Устройства Линка ещё не связаны')

  const body = (value: unknown) => ({ body: JSON.stringify(value) })
  const salt = 'ab'.repeat(16)
  expect(linkBodyChallenge(body({ iter: 10_000, salt, nonce: salt }))).toEqual({ iter: 10_000, salt, nonce: salt })
  // The iteration count has a lower and an upper limit: 10 000 passes, while 9999 and 2 000 001
  // don't. A count given as text isn't converted.
  for (const wrong of [{ iter: 9999 }, { iter: 2_000_001 }, { iter: '20000' }, { salt: salt.toUpperCase() }])
    expect(linkBodyChallenge(body({ iter: 10_000, salt, nonce: salt, ...wrong }))).toBeNull()
  expect(linkBodyWant(body({ want: 123456789 }))).toBeNull()
  expect(linkBodyFindsWindows(body({ kind: 'windows' }))).toBe(true)
  // The right `kind` isn't enough when a malformed `want` comes with it.
  expect(linkBodyFindsWindows(body({ kind: 'windows', want: '12' }))).toBe(false)
  expect(linkBodyDenyReason(body({ why: 'pin' }))).toBe('pin')
  // The reason is a known one, but the oversized extra field makes the whole body count for
  // nothing.
  expect(linkBodyDenyReason(body({ why: 'pin', more: 'x'.repeat(400) }))).toBe('')
  // Broken JSON gives an empty reason instead of an exception.
  expect(linkBodyDenyReason({ body: '[1' })).toBe('')
})
