import { vi } from 'vitest'
import { type Bytes, fromBase64, toBinaryString } from '@/core/bytes'
import { advanceChain } from '@/crypto/ratchet/chains'
import { deviceAddress } from '@/crypto/ratchet/keyStore'
import { legacyOmemoProfile } from '@/crypto/ratchet/legacyProfile'
import { type Chain, isOpen, type SessionState } from '@/crypto/ratchet/sessionRecord'
import { loadRecord, serializeRecord } from '@/crypto/ratchet/sessionRecordText'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'
import type { OmemoSnapshot, Passing, WorkerOp, WorkerRequest, WrappedKey } from '@/crypto/worker/protocol'
import type { World } from '@/shell/testing/life'

/*
 * People of whom only the keys live, without a program or a server, so that weeks go by in a moment. Their devices ask
 * their keys for the same as the program does, in the same order.
 */

const PLACE_MS = 15_000
/** How many places go in one session, nearly. */
const PLACES = 899
const PLACES_AMONG_TEXTS = 19

interface Sent {
  from: KeyDevice
  key: WrappedKey
  inGroup: boolean
  /** In the archive's time. */
  sentAt?: number
}

export class KeyDevice {
  /** Such as "anna1". */
  readonly name: string
  keys: TestDevice
  /** What the disk has of them. */
  saved: OmemoSnapshot = {}
  isOpen = true
  showsPlace = false
  /** What the archive has for it. */
  readonly missed: Sent[] = []

  constructor(name: string, keys: TestDevice) {
    this.name = name
    this.keys = keys
  }
  toString = () => this.name

  /** The program saves each change before it uses what came of it, but for what passes often. */
  async ask<Op extends WorkerOp>(request: WorkerRequest<Op>, { maySaveLater = false } = {}) {
    const answer = await this.keys.ask(request)
    if (this.keys.store.changed && !maySaveLater) this.save()
    return answer
  }
  save(): void {
    this.saved = this.keys.store.dumpSnapshot()
  }
}

const refOf = ({ keys: { jid, deviceId } }: KeyDevice) => ({ jid, deviceId })
const isSamePerson = (one: KeyDevice, other: KeyDevice) => one.keys.jid === other.keys.jid

export class KeyFamily {
  readonly devices: KeyDevice[] = []
  private bundles = 0

  async add(name: string): Promise<void> {
    this.devices.push(new KeyDevice(name, await testDevice(`${name.replace(/\d$/, '')}@example.test`)))
  }

  friendsOf = (device: KeyDevice): KeyDevice[] => this.devices.filter((other) => !isSamePerson(device, other))

  /** Whatever session is missing begins first. */
  private async seal(from: KeyDevice, to: KeyDevice, how: Passing): Promise<WrappedKey> {
    const passing = Boolean(how)
    const missing = await from.ask({ op: 'missingSession', ...refOf(to), passing })
    if (missing) {
      const bundle = await to.keys.bundle(this.bundles++ % 20)
      await from.ask({ op: 'processPreKey', ...refOf(to), bundle, refresh: missing === 'next', passing })
    }
    return from.ask({ op: 'encryptKey', ...refOf(to), keyB64: '', passing: how })
  }

  private async open(to: KeyDevice, { from, key, inGroup, sentAt }: Sent, how: Passing = false): Promise<void> {
    const payload = { ivB64: '', payloadB64: '', passing: Boolean(how), sentAt }
    const saving = { maySaveLater: how === 'often' }
    const message = { ...refOf(from), bodyB64: key.body, prekey: key.prekey, payload }
    try {
      await to.ask({ op: 'decryptPayload', ...message, fresh: false }, saving)
    } catch (error) {
      // Only a group's archive leaves the sessions alone that it can't go on with.
      if (!key.prekey || inGroup) throw error
      await to.ask({ op: 'decryptPayload', ...message, fresh: true }, saving)
    }
  }

  /** A place, or a word between two programs: it comes now or never. */
  async signal(from: KeyDevice, to: KeyDevice, how: Passing = 'often'): Promise<WrappedKey> {
    const key = await this.seal(from, to, how)
    if (!to.isOpen) return key
    await this.open(to, { from, key, inGroup: false }, how).catch(() => {}) // others follow
    if (how !== 'often') await to.ask({ op: 'prepareNext', jids: [from.keys.jid] })
    return key
  }

  /** Each seals his text before he sees the others'. */
  async write(writers: readonly KeyDevice[], inGroup = false): Promise<void> {
    const texts: [KeyDevice, Sent][] = []
    for (const from of writers)
      for (const to of this.devices)
        if (to !== from) texts.push([to, { from, key: await this.seal(from, to, false), inGroup }])
    for (const [to, sent] of texts)
      if (to.isOpen) await this.read(to, { ...sent, inGroup: false })
      else to.missed.push({ ...sent, sentAt: Math.floor(Date.now() / 1000) * 1000 })
  }

  private async read(device: KeyDevice, sent: Sent): Promise<void> {
    await this.open(device, sent).catch((error: unknown) => {
      throw new Error(`${device.name} can't read what ${sent.from.name} wrote: ${String(error)}`)
    })
  }

  /** A group's archive is read from its end. */
  async catchUp(device: KeyDevice): Promise<void> {
    const missed = device.missed.splice(0)
    const inGroup = missed.filter((sent) => sent.inGroup)
    for (const sent of [...missed.filter((one) => !one.inGroup), ...inGroup.toReversed()]) await this.read(device, sent)
  }

  async comesTogether(): Promise<void> {
    for (const device of this.devices) {
      device.isOpen = true
      await this.catchUp(device)
    }
  }

  async restart(device: KeyDevice, { isKilled = false } = {}): Promise<void> {
    if (!isKilled) device.save()
    device.keys = await testDevice(device.keys.jid, device.saved)
  }

  /** How long the longest record of a device's sessions is. */
  longestRecord = (): number =>
    Math.max(
      ...this.devices.flatMap(({ keys: { store } }) =>
        this.devices.map((other) => store.loadSession(deviceAddress(refOf(other)))?.length ?? 0),
      ),
    )

  /** Whoever shows his place tells it his friends' devices all the time. */
  async pass(ms: number): Promise<void> {
    const start = Date.now()
    for (const [at, one] of this.devices.entries())
      for (const other of this.devices.slice(at + 1)) {
        if (isSamePerson(one, other)) continue
        vi.setSystemTime(start)
        await this.showPlaces(one, other, ms / PLACE_MS)
      }
    vi.setSystemTime(start + ms)
    for (const device of this.devices) device.save() // within a minute
  }

  private async showPlaces(one: KeyDevice, other: KeyDevice, places: number): Promise<void> {
    const showing = [one, other].filter(({ isOpen, showsPlace }) => isOpen && showsPlace)
    const [from] = showing
    if (!from) return
    const to = from === one ? other : one
    const start = Date.now()
    // Answers to answers leave nothing behind: a few are like many.
    const most = showing.length === 2 ? Math.min(places, 3) : places
    for (let place = 1; place <= most; place++) {
      vi.setSystemTime(start + place * PLACE_MS)
      const key = await this.signal(from, to)
      if (showing.length === 2) await this.signal(to, from)
      else place += this.followWithMore(from, to, key, places - place)
    }
  }

  /**
   * Moves both ends on as if more places had followed in the same session, and answers how many. A session's second one
   * may go in another.
   */
  private followWithMore(from: KeyDevice, to: KeyDevice, key: WrappedKey, most: number): number {
    const bytes = fromBase64(key.body)
    const message = key.prekey ? legacyOmemoProfile.parseKeyExchange(bytes).message : bytes
    const { ephemeralKey, counter } = legacyOmemoProfile.parseMessage(message)
    if (counter === 0) return 0
    const places = skipKeys(from, to, ephemeralKey, (session) =>
      Math.floor(Math.min(most, (isOpen(session) ? PLACES_AMONG_TEXTS : PLACES) - counter)),
    )
    if (places > 0 && to.isOpen)
      skipKeys(to, from, ephemeralKey, (_, { chainKey }) => (chainKey.counter === counter ? places : 0))
    return Math.max(0, places)
  }
}

/** Uses up as many keys of a chain as `count` says. */
function skipKeys(
  { keys: { store } }: KeyDevice,
  other: KeyDevice,
  ratchetKey: Bytes,
  count: (session: SessionState, chain: Chain) => number,
): number {
  const address = deviceAddress(refOf(other))
  const chainName = toBinaryString(ratchetKey)
  const record = loadRecord(store, address)
  const session = record?.getSessions().find(({ chains }) => chains.has(chainName))
  const chain = session?.chains.get(chainName)
  const used = session && chain ? count(session, chain) : 0
  if (!record || !chain || used <= 0) return 0
  advanceChain({ ...chain, messageKeys: new Map() }, chain.chainKey.counter + used)
  for (const place of [address, `${address} beside`]) while (store.loadKeysAside(place)) store.spendKeyAside(place)
  store.storeSession(address, serializeRecord(record))
  return used
}

/** Only the people let time go by. */
export const keysAlone: World = {
  simulate() {
    vi.useFakeTimers({ toFake: ['Date'] })
    const silenced = vi.spyOn(console, 'debug').mockImplementation(() => {})
    return () => {
      silenced.mockRestore()
      vi.useRealTimers()
    }
  },
  settle: async () => {},
  pass: async () => {},
}
