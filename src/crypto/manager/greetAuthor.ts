import { perAccount } from '@/core/account/perAccount'
import { log } from '@/core/log/logger'
import { workerHasSession } from '@/crypto/keys/workerOperations'
import { fetchDeviceList } from '@/crypto/manager/deviceLists'
import { deviceKey, omemo } from '@/crypto/manager/managerState'
import { maybeAutoRepair } from '@/crypto/manager/omemoManager'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

/** One after the other: fifty people may have written to a group since the backup. */
let last = Promise.resolve()
/** Devices of which an old text stayed closed, by one's own. On a new device a whole archive does. */
const noticed = perAccount(() => new Set<string>())
/** Those whose author isn't allowed in the group: after a restored backup the user is asked anew. */
const ofStrangers = perAccount(() => new Map<string, ClosedText>())

interface ClosedText {
  room: string
  author: string
  device: number
  /** It comes this moment: the author still writes for keys that went. */
  live: boolean
}

/**
 * A group text was written for this device and didn't open: its author goes on with a session that a restored backup
 * doesn't know. A text of one's own would mend that, but not everybody writes. Strangers learn nothing.
 */
export function greetAuthor(text: ClosedText): void {
  const { account, deviceId } = omemo
  const key = `${deviceId} ${deviceKey(text.author, text.device)}`
  if (!text.live && noticed().has(key)) return
  noticed().add(key)
  greetInTurn(account, text)
}

function greetInTurn(account: string, text: ClosedText): void {
  last = last
    .then(() => (omemo.account === account ? greet(account, text) : undefined))
    .catch((error: unknown) => log.info('omemo', 'author of a group text not greeted', { error }))
}

/** The user allowed people in the group. They go on writing for keys that went, and their next texts would be lost. */
export function greetAllowed(room: string): void {
  for (const [key, text] of ofStrangers()) {
    if (text.room !== room || !isKnownPerson(text.author, room)) continue
    ofStrangers().delete(key)
    greetInTurn(omemo.account, text)
  }
}

async function greet(account: string, text: ClosedText): Promise<void> {
  const { room, author, device, live } = text
  if (!isKnownPerson(author, room)) return void ofStrangers().set(`${room} ${deviceKey(author, device)}`, text)
  // The past stays closed at every start, and its author needs no more than one greeting.
  const isNew = live || !(await workerHasSession(account, author, device))
  if (isNew && (await fetchDeviceList(author)).includes(device)) await maybeAutoRepair(author)
}
