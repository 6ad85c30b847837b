import { perAccount } from '@/core/account/perAccount'
import { log } from '@/core/log/logger'
import { workerHasSession } from '@/crypto/keys/workerOperations'
import { fetchDeviceList } from '@/crypto/manager/deviceLists'
import { deviceKey, omemo } from '@/crypto/manager/managerState'
import { maybeAutoRepair } from '@/crypto/manager/omemoManager'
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
  const { account, deviceId } = omemo
  const key = `${deviceId} ${deviceKey(text.author, text.device)}`
  if (!text.live && noticed().has(key)) return
  noticed().add(key)
  renewInTurn(account, text)
}

function renewInTurn(account: string, text: ClosedText): void {
  last = last
    .then(() => (omemo.account === account ? renew(account, text) : undefined))
    .catch((error: unknown) => log.info('omemo', "session with a group text's author not renewed", { error }))
}

/**
 * The user allowed people in the group. They still encrypt for lost keys, and their next messages would be unreadable.
 */
export function renewAllowedSessions(room: string): void {
  for (const [key, text] of ofStrangers()) {
    if (text.room !== room || !isKnownPerson(text.author, room)) continue
    ofStrangers().delete(key)
    renewInTurn(omemo.account, text)
  }
}

async function renew(account: string, text: ClosedText): Promise<void> {
  const { room, author, device, live } = text
  if (!isKnownPerson(author, room)) return void ofStrangers().set(`${room} ${deviceKey(author, device)}`, text)
  // Old messages fail again at every start, and one repair per author is enough.
  const isNew = live || !(await workerHasSession(account, author, device))
  if (isNew && (await fetchDeviceList(author)).includes(device)) await maybeAutoRepair(author)
}
