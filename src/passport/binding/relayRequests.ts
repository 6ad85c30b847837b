import { log } from '@/core/log/logger'
import { parseSnapshot, type PassportSnapshot } from '@/passport/binding/passportSnapshot'
import { normalizeRelayUrl } from '@/passport/binding/relayAddress'

/** A relay that is stuck must not end the binding. */
const REQUEST_MS = 12_000

export type BindAnswer =
  | { status: 'confirmed'; token: string; telegram: { id: number; username: string } }
  | { status: 'pending' | 'gone' }
  | { status: 'offline'; error: string }

const unreachable: BindAnswer = { status: 'offline', error: 'Сервер привязки недоступен' }

/** The token and the code are for the relay alone, wherever it may point. */
function ask(address: string, signal: AbortSignal, headers?: HeadersInit): Promise<Response> {
  const request = new AbortController() // not every browser can join two signals
  const stop = () => request.abort()
  setTimeout(stop, REQUEST_MS) // also while the answer is read
  signal.addEventListener('abort', stop, { signal: request.signal })
  if (signal.aborted) stop()
  return fetch(address, { cache: 'no-store', redirect: 'error', headers, signal: request.signal })
}

/** Never logs the failure's own words: they can quote the address, and with it the code. */
const noteFailure = (what: string, error: unknown) => log.warn('passport', what, { kind: (error as Error).name })

/** Asks whether the bot has confirmed a code. */
export async function pollBind(relay: string, code: string, signal: AbortSignal): Promise<BindAnswer> {
  const base = normalizeRelayUrl(relay)
  if (!base) return { status: 'offline', error: 'Сервер привязки не подключён' }
  if (!/^bind_[\da-f]{24}$/.test(code)) return { status: 'gone' }
  try {
    const response = await ask(`${base}/v1/bind/${code}`, signal)
    if (response.status === 400 || response.status === 410) return { status: 'gone' }
    if (!response.ok) return { status: 'offline', error: `Сервер привязки ответил ${response.status}` }
    const body = ((await response.json()) ?? {}) as { status?: unknown; token?: unknown; telegram?: unknown }
    if (body.status !== 'confirmed' || typeof body.token !== 'string' || !body.token) return { status: 'pending' }
    const { id, username } = (body.telegram ?? {}) as { id?: unknown; username?: unknown }
    return {
      status: 'confirmed',
      token: body.token,
      telegram: { id: Number(id) || 0, username: typeof username === 'string' ? username : '' },
    }
  } catch (error) {
    noteFailure('the relay did not answer about a code', error)
    return unreachable
  }
}

/** What the bots know; "revoked" when the token is no longer good, nothing when it can't be told this time. */
export async function fetchSnapshot(
  relay: string,
  token: string,
  signal: AbortSignal,
): Promise<PassportSnapshot | 'revoked' | null> {
  const base = normalizeRelayUrl(relay)
  if (!base || !token) return null
  try {
    const response = await ask(`${base}/v1/passport`, signal, { Authorization: `Bearer ${token}` })
    if (response.status === 401) return 'revoked'
    return response.ok ? parseSnapshot(await response.json()) : null
  } catch (error) {
    noteFailure('the relay did not answer about the passport', error)
    return null
  }
}
