import { loadProfile, saveAccount } from '@/core/account/savedAccount'
import { pickDomain } from '@/core/config'
import { bareJid } from '@/core/jid'
import type { LastLogin } from '@/xmpp/client/sessionRuntime'

export const WRONG_LOGIN = 'Неверный логин или пароль'

const REFUSALS = ['not-authorized', 'account-disabled', 'credentials-expired']
/** The server couldn't check the password, or gave up: another try may succeed. */
const TROUBLES = ['temporary-auth-failure', 'aborted']

const partsOf = (failure: unknown) => failure as { name?: string; condition?: string; message?: string } | undefined

/** Whether the server refused these credentials, so that trying again is pointless. */
export function isAuthFailure(failure: unknown): boolean {
  const { name, condition = '', message = '' } = partsOf(failure) ?? {}
  if (TROUBLES.includes(condition)) return false
  return name === 'SASLError' || REFUSALS.includes(condition) || /not-authorized|sasl/i.test(message)
}

/** The server ended the stream with a reason. */
export const isStreamLevelError = (failure: unknown): boolean => partsOf(failure)?.name === 'StreamError'

/** The error text for the user. The library's own texts for a lost connection are English, or missing. */
export function failureText(failure: unknown): string {
  const { name, message = '' } = partsOf(failure) ?? {}
  if (name === 'TimeoutError') return 'Сервер не ответил вовремя. Подключаемся повторно.'
  if (isStreamLevelError(failure)) return 'Сервер закрыл соединение. Подключаемся повторно.'
  const { code } = failure as { code?: string }
  return code === 'ECONNERROR' ? 'Нет связи с сервером. Подключаемся повторно.' : message
}

/** The bare JID for what was typed: a whole address or only its first part. */
export const accountJidOf = (user: string, domain: string): string =>
  bareJid(user.includes('@') ? user : `${user}@${domain}`)

/** Forgets the refused password, so that automatic sign-in doesn't use it again. Another saved account stays. */
export async function forgetRefusedLogin(refused: LastLogin, stillRefused: () => boolean): Promise<void> {
  const { account } = await loadProfile()
  if (!account || account.password !== refused.password || !stillRefused()) return
  const saved = accountJidOf(account.user, pickDomain(account.domain))
  if (saved === accountJidOf(refused.user, refused.domain)) await saveAccount(null)
}
