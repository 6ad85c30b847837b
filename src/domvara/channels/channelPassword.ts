import { toHex } from '@/core/bytes'
import { userErrorText } from '@/core/errorText'
import { saveShuttle } from '@/domvara/ports'
import type { ChannelPassword } from '@/domvara/state/records'
import { nextReplicated, type ReplicatedValue } from '@/domvara/state/register'
import { registers } from '@/domvara/state/registers'
import { hasRight } from '@/domvara/state/roles'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NEED_HIGHER_ROLE, NOT_ACTIVE, refused, savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

const HOUR_MS = 3_600_000
const PASSWORD_DURATIONS = { '1h': HOUR_MS, '24h': 24 * HOUR_MS, '7d': 7 * 24 * HOUR_MS } as const
export type PasswordDuration = keyof typeof PASSWORD_DURATIONS

type Passwords = ReadonlyMap<string, ChannelPassword>

export async function saltedPasswordHash(salt: string, password: string, source = crypto): Promise<string> {
  const text = new TextEncoder().encode(salt + password)
  return toHex(new Uint8Array(await source.subtle.digest('SHA-256', text)))
}

async function makeChannelPassword(
  password: string,
  duration: PasswordDuration,
  setBy: string,
  now: number,
  source: Crypto | undefined = globalThis.crypto,
): Promise<ChannelPassword> {
  if (!source?.subtle) throw new Error('WebCrypto is not available')
  if (!password) throw new Error('Пароль не может быть пустым')
  const salt = toHex(source.getRandomValues(new Uint8Array(12)))
  const hash = await saltedPasswordHash(salt, password, source)
  return { hash, salt, setAt: now, expiresAt: now + PASSWORD_DURATIONS[duration], setBy }
}

export const isPasswordValid = (record: Pick<ChannelPassword, 'expiresAt'> | undefined, now: number): boolean =>
  record !== undefined && now < record.expiresAt

export const channelHasPassword = (id: string): boolean =>
  isPasswordValid(registers.passwords.value.get(id), Date.now())

function applyPasswords(register: ReplicatedValue<Passwords>): void {
  const now = Date.now()
  const valid = new Map([...register.value].filter(([, record]) => isPasswordValid(record, now)))
  registers.passwords = { ...register, value: valid }
  setShuttleState({
    passwords: new Map([...valid].map(([id, { expiresAt, setBy }]) => [id, { expiresAt, setBy }])),
  })
}

function savePasswords(passwords: Passwords): Promise<boolean> {
  applyPasswords(nextReplicated(registers.passwords, passwords, getShuttleState().selfId, Date.now()))
  return saveShuttle()
}

/** Of the channel that the user is in. */
export async function setChannelPassword(password: string, duration: PasswordDuration): Promise<ShuttleResult> {
  const { channelId, displayName } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  if (!hasRight('password.set')) return NEED_HIGHER_ROLE
  try {
    const record = await makeChannelPassword(password, duration, displayName, Date.now())
    const saved = savePasswords(new Map(registers.passwords.value).set(channelId, record))
    return await savedOr(saved, 'Хранилище недоступно: пароль не сохранился.')
  } catch (error) {
    return refused(userErrorText(error, 'Пароль не создан.'))
  }
}

export function clearChannelPassword(): Promise<ShuttleResult> {
  const { channelId } = getShuttleState()
  if (!channelId) return Promise.resolve(NOT_ACTIVE)
  if (!hasRight('password.set')) return Promise.resolve(NEED_HIGHER_ROLE)
  const others = new Map(registers.passwords.value)
  others.delete(channelId)
  void savePasswords(others)
  return Promise.resolve(DONE)
}
