import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { isValidMessageId, strictBareJid } from '@/core/protocol/recoveryPayload'
import type { RecoveryRequest } from '@/core/session/chatMessage'

/*
 * Where the shell stores no chats, a reload would forget which messages were requested again. These records remember
 * it, so that only the answer to such a request is accepted from the archive.
 */

const MAX_OPEN = 256
const MAX_ANSWERED = 256
const MAX_LENGTH = 1_048_576
const CLOCK_TOLERANCE_MS = 5 * 60_000
export const RECOVERY_VALID_MS = 7 * 24 * 3_600_000

export interface Authorization {
  /** Strict bare JID, never the account. */
  peer: string
  messageId: string
  requestedAt: number
  expiresAt: number
  /** What was accepted; missing while the request is open. */
  responseHash?: string
  /** The time and the place of the message. Earlier versions kept none. */
  ts?: number
  place?: number
}

/** The shell stores the conversations, and the requests with them. */
export const shellKeepsHistory = (): boolean => platformBridge()?.historyPut !== undefined

const storageKey = (account: string) => `tremzor:message-recovery-authorizations:1:${encodeURIComponent(account)}`

function isValid(account: string, record: unknown): record is Authorization {
  const { peer, messageId, requestedAt, expiresAt, responseHash, ts, place } = (record ?? {}) as Partial<Authorization>
  const now = Date.now()
  return (
    peer !== undefined &&
    strictBareJid(peer) === peer &&
    peer !== account &&
    isValidMessageId(messageId) &&
    Number.isSafeInteger(requestedAt) &&
    Number.isSafeInteger(expiresAt) &&
    requestedAt! >= 0 &&
    requestedAt! <= now + CLOCK_TOLERANCE_MS &&
    expiresAt! > requestedAt! &&
    expiresAt! - requestedAt! <= RECOVERY_VALID_MS &&
    isNumberOrNone(ts) &&
    isNumberOrNone(place) &&
    (responseHash === undefined
      ? expiresAt! > now
      : typeof responseHash === 'string' && /^[0-9a-f]{64}$/.test(responseHash))
  )
}

const isNumberOrNone = (value: unknown) => value === undefined || Number.isFinite(value)

/** Null when the stored list can't be read: then nothing is written over it either. */
function readAuthorizations(account: string): Authorization[] | null {
  try {
    const text = localStorage.getItem(storageKey(account)) ?? '[]'
    const records: unknown = text.length <= MAX_LENGTH ? JSON.parse(text) : null
    if (!Array.isArray(records) || records.length > MAX_OPEN + MAX_ANSWERED) return null
    return records.filter((record) => isValid(account, record))
  } catch {
    return null
  }
}

function write(account: string, records: readonly Authorization[]): boolean {
  try {
    if (records.length > 0) localStorage.setItem(storageKey(account), JSON.stringify(records))
    else localStorage.removeItem(storageKey(account))
    return true
  } catch (error) {
    log.warn('omemo', 'recovery authorizations not saved', error)
    return false
  }
}

export const findAuthorization = (account: string, peer: string, messageId: string): Authorization | undefined =>
  readAuthorizations(account)?.find((record) => record.peer === peer && record.messageId === messageId)

/** Oldest first. */
const byAge = (a: Authorization, b: Authorization) => a.requestedAt - b.requestedAt

/** Puts a record in place of an earlier one for the message. False when it isn't valid, or there are too many. */
export function storeAuthorization(account: string, record: Authorization): boolean {
  const known = readAuthorizations(account)
  if (!known || !isValid(account, record)) return false
  const others = known.filter(({ peer, messageId }) => peer !== record.peer || messageId !== record.messageId)
  const open = others.filter(({ responseHash }) => responseHash === undefined)
  if (record.responseHash === undefined && open.length >= MAX_OPEN) return false
  const room = record.responseHash === undefined ? MAX_ANSWERED : MAX_ANSWERED - 1
  const answered = others
    .filter(({ responseHash }) => responseHash !== undefined)
    .toSorted(byAge)
    .slice(-room)
  while (JSON.stringify([...open, ...answered, record]).length > MAX_LENGTH) if (!answered.shift()) return false
  return write(account, [...open, ...answered, record])
}

export function removeAuthorization(account: string, peer: string, messageIds?: readonly string[]): boolean {
  const known = readAuthorizations(account)
  if (!known) return false
  const left = known.filter((record) => record.peer !== peer || messageIds?.includes(record.messageId) === false)
  return left.length === known.length || write(account, left)
}

/** Removes the open requests. Answered ones stay known. */
export function removeOpenAuthorizations(account: string): void {
  const known = readAuthorizations(account)
  if (!known) return
  const answered = known.filter(({ responseHash }) => responseHash !== undefined)
  if (answered.length < known.length) write(account, answered)
}

/** The state that a record gives its message. */
export const requestOf = ({ requestedAt, expiresAt }: Authorization): RecoveryRequest => ({
  requestedAt,
  expiresAt,
  state: 'waiting',
})

/**
 * Takes back the permission to restore a peer's messages, all or some. False when that couldn't be stored: whoever
 * wants to delete or change them must then not do it yet.
 */
export function forgetMessageRecoveryAuthorization(
  account: string,
  peer: string,
  messageIds?: readonly string[],
): boolean {
  const owner = strictBareJid(account)
  const other = strictBareJid(peer)
  if (shellKeepsHistory() || !owner || !other || owner === other) return true
  return removeAuthorization(owner, other, messageIds?.filter(isValidMessageId))
}
