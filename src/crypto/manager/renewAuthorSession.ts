import { perAccount } from '@/core/account/perAccount'
import { log } from '@/core/log/logger'
import { workerHasSession } from '@/crypto/keys/workerOperations'
import { fetchDeviceList, knownDeviceIds } from '@/crypto/manager/deviceLists'
import { deviceKey, omemo } from '@/crypto/manager/managerState'
import { maybeAutoRepair } from '@/crypto/manager/omemoManager'
import { repairPeer } from '@/crypto/manager/repairPeer'
import { isTrustedDevice } from '@/crypto/trust/deviceTrust'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

/** Repairs run one after the other: fifty people may have written to a group since the backup. */
let last = Promise.resolve()
/**
 * Devices, with the own device id, whose old messages couldn't be decrypted. On a new device that is a whole archive.
 */
const noticed = perAccount(() => new Set<string>())
/** Messages whose author isn't allowed in the group yet: after a restored backup the user is asked again. */
const ofStrangers = perAccount(() => new Map<string, ClosedText>())

interface ClosedText {
  room: string
  author: string
  device: number
  /** It just arrived: the author still encrypts for keys that are gone. */
  live: boolean
}

/**
 * A group message for this device couldn't be decrypted: its author uses a session that a restored backup doesn't know.
 * The next message to him would renew it, but not everybody writes, so an empty one is sent. Strangers get none, as it
 * would name this device.
 */
export function renewAuthorSession(text: ClosedText): void {
  const key = `${omemo.deviceId} ${deviceKey(text.author, text.device)}`
  if (!text.live && noticed().has(key)) return
  noticed().add(key)
  inTurn((account) => renew(account, text))
}

function inTurn(renewal: (account: string) => Promise<void>): void {
  const { account } = omemo
  last = last
    .then(() => (omemo.account === account ? renewal(account) : undefined))
    .catch((error: unknown) => log.info('omemo', 'sessions with an author not renewed', { error }))
}

/**
 * The user allowed people in the group. They still encrypt for lost keys, and their next messages would be unreadable.
 */
export function renewAllowedSessions(room: string): void {
  for (const [key, text] of ofStrangers()) {
    if (text.room !== room || !isKnownPerson(text.author, room)) continue
    ofStrangers().delete(key)
    inTurn((account) => renew(account, text))
  }
}

/**
 * The user confirmed devices of a friend, or his own. Those that a restored backup doesn't know weren't greeted with the
 * others, and still encrypt for lost keys.
 */
export function renewConfirmedSessions(peer: string): void {
  inTurn(async (account) => {
    const devices = knownDeviceIds(peer).filter((id) => id !== omemo.deviceId && isTrustedDevice(peer, id))
    const hasSession = await Promise.all(devices.map((id) => workerHasSession(account, peer, id)))
    if (hasSession.includes(false)) await repairPeer(peer)
  })
}

async function renew(account: string, text: ClosedText): Promise<void> {
  const { room, author, device, live } = text
  if (!isKnownPerson(author, room)) return void ofStrangers().set(`${room} ${deviceKey(author, device)}`, text)
  // Old messages fail again at every start, and one repair per author is enough.
  const isNew = live || !(await workerHasSession(account, author, device))
  if (isNew && (await fetchDeviceList(author)).includes(device)) await maybeAutoRepair(author)
}
