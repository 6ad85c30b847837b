import { accountReset } from '@/core/account/accountReset'
import { openSecret, sealSecret } from '@/core/account/secretSeal'
import { announce } from '@/core/appBus'
import { toHex } from '@/core/bytes'
import { parseRecord, passportOwner, readOwnerValue, SESSION, writeOwnerValue } from '@/passport/binding/accountRecords'
import { relayNow } from '@/passport/binding/relayAddress'
import { notifyPassportContext } from '@/passport/binding/telegramRecords'

/*
 * The relay's token lets whoever has it read the user's subscription and income. It is stored encrypted in the session
 * record; the plain one is only in memory. It belongs to the relay that gave it, and no other relay ever sees it.
 */

interface SessionRecord {
  token: string
  at: number
  /** Ties a stored snapshot to this token. */
  snapshotGeneration: string
  sealed: string
  relay: string
}

interface OpenToken {
  owner: string
  generation: string
  token: string
}

let open: OpenToken | undefined
/** The token that is being decrypted, by its encrypted form. */
let opening: { sealed: string; done: Promise<void> } | undefined
/** The encrypted form of a token that can't be decrypted: the user may bind anew. */
let unreadable = ''
accountReset.join(() => {
  open = undefined
  opening = undefined
})

const isGeneration = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{32}$/.test(value)
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

function readRecord(): SessionRecord {
  const record = parseRecord(readOwnerValue(SESSION)) ?? {}
  return {
    token: textOf(record.token),
    at: typeof record.at === 'number' ? record.at : 0,
    snapshotGeneration: isGeneration(record.snapshotGeneration) ? record.snapshotGeneration : '',
    sealed: textOf(record.sealed),
    relay: textOf(record.relay),
  }
}

const writeRecord = (record: SessionRecord): void => writeOwnerValue(SESSION, JSON.stringify(record))

function newSnapshotGeneration(): string | null {
  try {
    return toHex(crypto.getRandomValues(new Uint8Array(16)))
  } catch {
    return null
  }
}

/** Encrypts the plain token into its record, unless that is another one by then. */
async function seal({ owner, generation, token }: OpenToken): Promise<void> {
  const sealed = await sealSecret(token)
  const record = readRecord()
  if (sealed && passportOwner() === owner && record.snapshotGeneration === generation)
    writeRecord({ ...record, token: '', sealed })
}

/** The token and what ties snapshots to it; both empty where there is none for the relay that is set. */
export function readPassportSession(): { token: string; snapshotGeneration: string } {
  const owner = passportOwner()
  let record = readRecord()
  if (owner && record.token) {
    // Written before tokens were encrypted.
    const snapshotGeneration = record.snapshotGeneration || newSnapshotGeneration()
    if (!snapshotGeneration) return { token: '', snapshotGeneration: '' }
    open = { owner, generation: snapshotGeneration, token: record.token }
    record = { ...record, token: '', snapshotGeneration }
    writeRecord(record)
    void seal(open)
  }
  const { snapshotGeneration, relay } = record
  if (snapshotGeneration && !relay && relayNow()) writeRecord({ ...record, relay: relayNow() })
  else if (relay !== relayNow()) return { token: '', snapshotGeneration: '' }
  const isOpen = owner && open?.owner === owner && open.generation === snapshotGeneration
  return { token: isOpen ? open!.token : '', snapshotGeneration }
}

export const getPassportToken = (): string => readPassportSession().token

/** Opens the stored token, once. Whoever asks the relay waits for it; it is told of as soon as it can be read. */
export function passportTokenReady(): Promise<void> {
  const owner = passportOwner()
  const { sealed, snapshotGeneration: generation } = readRecord()
  if (!owner || !sealed || (open?.owner === owner && open.generation === generation)) return Promise.resolve()
  if (opening?.sealed === sealed) return opening.done
  const done = openSecret(sealed).then((token) => {
    if (readRecord().sealed !== sealed) return
    if (token === undefined) unreadable = sealed
    else open = { owner, generation, token }
    announce('tremzor-passport-snapshot')
    notifyPassportContext()
  })
  opening = { sealed, done }
  return done
}

/** Whether a token is stored that isn't open yet, but will be. */
export const isTokenOpening = (): boolean => {
  const { sealed, snapshotGeneration } = readRecord()
  return sealed !== '' && sealed !== unreadable && open?.generation !== snapshotGeneration
}

export function savePassportSession(token: string): void {
  const owner = passportOwner()
  const before = readPassportSession()
  const generation = (token === before.token && before.snapshotGeneration) || newSnapshotGeneration()
  if (!owner || !generation) return
  // In memory first: whoever hears of it reads it at once.
  open = { owner, generation, token }
  writeRecord({ token: '', at: Date.now(), snapshotGeneration: generation, sealed: '', relay: relayNow() })
  void seal(open)
  if (generation !== before.snapshotGeneration) announce('tremzor-passport-snapshot')
  notifyPassportContext()
}
