import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { hasNoUsableKeys, isDeadDevice } from '@/crypto/manager/bundles'
import { isDeviceListAnswered, knownDeviceIds } from '@/crypto/manager/deviceLists'
import { EncryptRefused } from '@/crypto/manager/encryptRefusal'
import { canEncryptToDevice, isTrustedDevice, verifiedDevice } from '@/crypto/trust/deviceTrust'
import { hasConfirmedDevice } from '@/crypto/trust/trustMap'
import type { DeviceRef, Passing } from '@/crypto/worker/protocol'
import type { EncryptOptions } from '@/xmpp/ports'

/*
 * Who gets a key for what. "Trusted" are the devices that somebody had when this one first saw him, and those that the
 * user confirmed since; never one that he refused. In a room these are the readers, of everybody whom the user allowed
 * to read there. To one person:
 *
 * What                        | his devices                                          | the user's own
 * --------------------------- | ---------------------------------------------------- | --------------
 * text, edit                  | confirmed; a text waits until he has decided on each | trusted
 * file, invitation, reaction  | trusted; once any is confirmed, only confirmed ones  | trusted
 * lost text, on request       | the same, but for those off his list when it left    | trusted
 * call, place, what passes    | the same                                             | none
 * answer to a call            | trusted                                              | none
 * request for a lost text     | trusted                                              | trusted
 * deletion, in rooms too      | all that may have read it, refused ones too          | all
 * notes to oneself            |                                                      | trusted
 *
 * A signal in a cabin's call has one reader: see `cabinCall.ts`.
 */

/** What the encryption's own callers may ask for besides. */
export interface SealOptions extends EncryptOptions {
  /** Devices of the recipient that get no key, trusted or not. */
  isLeftOut?: (deviceId: number) => boolean
  /** The message is read only once: its key isn't cached, where it would push out one that the history needs. */
  readOnce?: boolean
  /**
   * Nobody stores the message for whoever is away, so it leaves the keys of the texts alone. Sent to one person, the
   * user's own devices don't open it either, and get no key.
   */
  passing?: Passing
}

/** Whom a message is for. */
export interface Audience {
  account: string
  thisDevice: number
  /** The room of a group message. */
  peer: string
  group: boolean
  /** A message to oneself. */
  self: boolean
  /** Of the peer only confirmed devices get a key. */
  confirmedOnly: boolean
  /** Whatever the user decided about people and devices doesn't count. */
  refusedToo: boolean
  /** The user's own devices get no key. */
  withoutOwn: boolean
  isLeftOut: (deviceId: number) => boolean
  /** People who must be able to read it, without the account itself. */
  people: readonly string[]
  away: readonly string[]
  /** Whose devices must be known first. In an ordinary group, whoever is away reads later what was said. */
  awaited: readonly string[]
}

export function audienceOf(account: string, thisDevice: number, to: string, options: SealOptions): Audience {
  const peer = bareJid(to)
  const group = options.members !== undefined
  const others = (jids: readonly string[]) =>
    [...new Set(jids.map(bareJid))].filter((jid) => jid !== '' && jid !== account)
  const people = others(options.members ?? [peer])
  const self = !group && peer === account
  const { readers } = options
  const away = others(options.awayMembers ?? []).filter((jid) => !people.includes(jid))
  const isReadLater = group && !isCabinRoom(peer) && !options.readOnce
  return {
    account,
    thisDevice,
    peer,
    group,
    self,
    // A user who confirmed one of somebody's devices means those, and no other that may come along.
    confirmedOnly: !group && !self && (readers === 'confirmed' || (!readers && hasConfirmedDevice(peer))),
    refusedToo: readers === 'refused too',
    withoutOwn: Boolean(options.passing) && !group && !self,
    isLeftOut: options.isLeftOut ?? (() => false),
    people,
    away,
    awaited: isReadLater ? [...people, ...away] : people,
  }
}

interface ChosenRecipients {
  /** Other people's devices first, then one's own if they are to read it, this one last. */
  recipients: readonly DeviceRef[]
  /** Devices that trust rules out. */
  skipped: readonly DeviceRef[]
}

/**
 * The devices that get the key. `isVerified` stands in for the usual trust where all of the peer's devices have to
 * be verified.
 */
export function chooseRecipients(
  audience: Audience,
  lists: ReadonlyMap<string, readonly number[]>,
  isVerified?: (deviceId: number) => boolean,
): ChosenRecipients {
  const { account, thisDevice, group, self, confirmedOnly, refusedToo, isLeftOut, people, away, peer } = audience
  const devicesOf = (jid: string): DeviceRef[] =>
    [...new Set(lists.get(jid))].filter((id) => id > 0).map((deviceId) => ({ jid, deviceId }))
  const others = [...people, ...away].flatMap(devicesOf)
  const own = audience.withoutOwn ? [] : devicesOf(account).filter(({ deviceId }) => deviceId !== thisDevice)

  if (others.length === 0 && group)
    throw new EncryptRefused(
      'no_devices',
      'В группе нет участников с OMEMO (нужны real JID в группе). Сообщение не отправлено открытым текстом.',
    )
  if (others.length === 0 && !self) throw noPeerDevice()

  const skipped: DeviceRef[] = []
  const trusted = [...others, ...own].filter((device) => {
    if (refusedToo) return true
    const { jid, deviceId } = device
    const allowed = isVerified && jid === peer ? isVerified(deviceId) : canEncryptToDevice(jid, deviceId)
    const isReader = jid !== peer || !(isLeftOut(deviceId) || (confirmedOnly && !verifiedDevice(jid, deviceId)))
    if (allowed && isReader) return true
    skipped.push(device)
    log.info('omemo', 'skip untrusted/undecided device', { jid, id: deviceId })
    return false
  })
  if (!self && skipped.length > 0 && trusted.every(({ jid }) => jid === account))
    throw new EncryptRefused(
      'no_trusted',
      'Нет доверенных устройств собеседника. Откройте «Устройства OMEMO» и сверьте отпечаток с собеседником.',
    )
  return { recipients: audience.withoutOwn ? trusted : [...trusted, { jid: account, deviceId: thisDevice }], skipped }
}

const noPeerDevice = () => new EncryptRefused('no_devices', 'Собеседник ещё не входил в программу.')

/**
 * Whether messages to a group go out without this member: the user trusts none of his devices, or they have no usable
 * keys. Otherwise one member could keep the others from writing.
 */
export const cannotRead = (jid: string): boolean =>
  isDeviceListAnswered(jid) && knownDeviceIds(jid).every((id) => !isTrustedDevice(jid, id) || hasNoUsableKeys(jid, id))

/**
 * Throws when somebody who must be able to read the message would get no key. This device doesn't count, nor does one
 * whose owner withdrew its keys. What takes words back waits for nobody, as long as it reaches anybody.
 */
export function demandReached(
  audience: Audience,
  recipients: readonly DeviceRef[],
  reached: ReadonlySet<DeviceRef>,
  refusals: { person: string; device: string },
): void {
  const { account, thisDevice, group, self, refusedToo, people, awaited } = audience
  if (refusedToo) {
    if (!self && ![...reached].some(({ jid }) => jid !== account))
      throw new EncryptRefused('no_session', refusals.person)
    return
  }
  const isAlive = ({ jid, deviceId }: DeviceRef) => !isDeadDevice(jid, deviceId)
  if (group) {
    const served = new Set(recipients.filter((device) => reached.has(device) && isAlive(device)).map(({ jid }) => jid))
    served.delete(account)
    const isLate = ({ jid, deviceId }: DeviceRef) =>
      awaited.includes(jid) && !served.has(jid) && !hasNoUsableKeys(jid, deviceId)
    const lacksKey = (person: string) => !served.has(person) && !cannotRead(person)
    if (served.size === 0 || people.some(lacksKey) || recipients.some(isLate))
      throw new EncryptRefused('no_session', refusals.person)
    return
  }
  const waitedFor = recipients.filter(
    (device) => !(device.jid === account && device.deviceId === thisDevice) && isAlive(device),
  )
  if (waitedFor.some((device) => !reached.has(device))) throw new EncryptRefused('no_session', refusals.device)
  if (!self && waitedFor.every(({ jid }) => jid === account)) throw noPeerDevice()
}
