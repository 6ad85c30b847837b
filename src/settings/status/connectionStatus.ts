import type { UpdateState } from '@/core/platform/bridgeTypes'
import type { ConnectionState } from '@/core/session/sessionState'
import { ALLOW_INSTALL, toUpdateView, type UpdateView } from '@/settings/status/updateView'
import { KEYS_NEED_USER } from '@/xmpp/client/keysElsewhere'
import { WRONG_LOGIN } from '@/xmpp/session/loginFailure'

/** What people are told about the connection and about updates. */
export interface ConnectionStatus {
  /** "human": only the user can put it right. */
  state: 'ok' | 'update' | 'connecting' | 'offline' | 'human'
  update: UpdateView | null
  /** What he has to do. */
  human: string | null
  network?: 'device-offline' | 'server-unreachable' | 'unknown' | 'not-connected'
}

export interface StatusFields {
  /** The session has been away for longer than a hiccup. */
  netDown: boolean
  conn: ConnectionState
  sessionError: string | null
  update: UpdateState
  /** The version that is downloaded. */
  readyVer: string | null
  webUpdate: boolean
  /** What the device says of its own network; null when it says nothing. */
  deviceOnline: boolean | null
  /** Somebody is signed in, or signing in. */
  connectionExpected?: boolean
}

const REFUSALS = [WRONG_LOGIN.toLowerCase(), 'not-authorized', 'credentials-expired', 'account-disabled']

function isCredentialError(text: string | null | undefined): boolean {
  const lower = (text ?? '').toLowerCase()
  return REFUSALS.some((refusal) => lower.includes(refusal))
}

/** Connections that break, and keys that are tried again by themselves, need nobody: they give no text. */
export function humanActionText(sessionError: string | null, update: UpdateState): string | null {
  if (isCredentialError(sessionError)) return 'Сервер не принял логин или пароль. Проверьте учётные данные.'
  if (KEYS_NEED_USER.includes(sessionError)) return sessionError
  return update.status === 'error' && update.message === ALLOW_INSTALL ? ALLOW_INSTALL : null
}

/** Whether there should be a connection. */
export const isExpected = ({ connectionExpected, conn }: Pick<StatusFields, 'connectionExpected' | 'conn'>): boolean =>
  connectionExpected ?? (conn !== 'idle' && conn !== 'offline')

/** The same, without an error that is left over from a session which nobody wants any more. */
export function currentHumanText(fields: StatusFields): string | null {
  const counts = isExpected(fields) || fields.conn === 'online'
  return humanActionText(counts ? fields.sessionError : null, fields.update)
}

export function deriveConnectionStatus(fields: StatusFields): ConnectionStatus {
  const { netDown, conn, sessionError, deviceOnline } = fields
  const expected = isExpected(fields)
  const human = currentHumanText(fields)
  const update = toUpdateView(fields.update, fields.readyVer, fields.webUpdate)
  const tries = conn === 'online' || conn === 'connecting' || conn === 'reconnecting'
  if (expected && isCredentialError(sessionError) && !tries) return { state: 'human', update, human }
  if (deviceOnline === false) return { state: 'offline', update: null, human, network: 'device-offline' }

  const connected = conn === 'online'
  if (expected || connected) {
    const network = deviceOnline ? 'server-unreachable' : 'unknown'
    if (netDown) return { state: 'offline', update: null, human, network }
    if (!connected) return { state: 'connecting', update, human }
  }
  if (human) return { state: 'human', update, human }
  if (update) return { state: 'update', update, human: null }
  return { state: 'ok', update: null, human: null, ...(!connected && { network: 'not-connected' }) }
}
