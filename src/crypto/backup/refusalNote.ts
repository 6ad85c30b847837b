import { perAccount } from '@/core/account/perAccount'
import { fromBase64, toBase64 } from '@/core/bytes'
import { calmly } from '@/core/calmly'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'
import { refusalsIn } from '@/crypto/backup/backupDecisions'
import { hasDeviceIdentity } from '@/crypto/keys/snapshotFacts'
import { workerGetIdentity } from '@/crypto/keys/workerOperations'
import { omemo } from '@/crypto/manager/managerState'
import { canEncrypt } from '@/crypto/manager/readiness'
import { deriveSealKey, openTransferArchive, sealTransferArchive } from '@/crypto/transfer/transferCrypto'
import { readTrustMap } from '@/crypto/trust/trustMap'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { captureSession, LINE_BROKE } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'

/*
 * A backup holds the trust decisions of the day it was made. Devices that were refused later are noted on the server,
 * where a restored device looks them up. The note is encrypted with this device's own keys, which every backup
 * contains. Whoever has the password, or runs the server, can still delete the note or put an old one back: therefore
 * it says when it was written.
 */

const NODE = 'urn:tremzor:refusals:0'
const OPTIONS = forOwnDevices('max')
const PURPOSE = 'tremzorchat-refusals'
/** Renewed well before a restored device would call it outdated. */
const RENEWED_AFTER_MS = 12 * 3_600_000

interface RefusalNote {
  /** By the device's own clock: the server could tell any time. */
  at: number
  /** When each device was refused, by its key in the trust map. */
  refused: Readonly<Record<string, number>>
}

const noteKey = ({ identityKeyPair }: OmemoSnapshot): Promise<CryptoKey> =>
  deriveSealKey(fromBase64((identityKeyPair as { privKey: string }).privKey), '', PURPOSE)

/** The note that this device published last. */
const noted = perAccount(() => ({ text: '', at: -Infinity }))

async function write(): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  const note: RefusalNote = { at: Date.now(), refused: refusalsIn(readTrustMap()) }
  const text = JSON.stringify([omemo.deviceId, note.refused])
  const isKnown = text === noted().text && note.at - noted().at < RENEWED_AFTER_MS
  if (!client || !canEncrypt() || isKnown) return
  const keys = await workerGetIdentity(account)
  if (!hasDeviceIdentity(keys)) return
  const sealed = await sealTransferArchive(await noteKey(keys), new TextEncoder().encode(JSON.stringify(note)))
  if (!sameConnection()) return // the next connection publishes it
  const content = xml('refusals', { xmlns: NODE }, toBase64(sealed))
  const itemId = String(keys.deviceId)
  await publishNode(client, { node: NODE, itemId, content, options: OPTIONS, idPrefix: 'refs' })
  if (sameConnection()) setFields(noted(), { text, at: note.at })
}

let writing = Promise.resolve()

/** Publishes the current refusals. One call after the other, or an older note could arrive last. */
export const noteRefusals = calmly(() => {
  writing = writing.then(write).catch((error: unknown) => log.info('omemo', 'refusals not noted', { error }))
})

/** The last note of the device with these keys; none when it is gone or forged. Rejects when the server is silent. */
export async function readRefusals(keys: OmemoSnapshot): Promise<RefusalNote | undefined> {
  const { client } = captureSession()
  if (!client) throw new Error(LINE_BROKE)
  const items = await readNotes(client, NODE, [String(keys.deviceId)])
  try {
    const sealed = fromBase64(items[0]?.getChildText('refusals', NODE) ?? '')
    return JSON.parse(new TextDecoder().decode(await openTransferArchive(await noteKey(keys), sealed))) as RefusalNote
  } catch (error) {
    log.warn('omemo', 'no note of refusals for these keys', { error })
    return undefined
  }
}
