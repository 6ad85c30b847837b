import { accountIceServers } from '@/calls/ice/accountServers'
import { hasTurn } from '@/calls/ice/iceServers'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import type { SelfCheckRow } from '@/settings/check/checkRow'
import { captureSession } from '@/xmpp/client/captureSession'
import { getDomain } from '@/xmpp/client/sessionRuntime'

const TURN_LIMIT_MS = 8000
/** A server that doesn't answer on one of its addresses: usual, and told by the result. */
const UNREACHABLE = 701

type Result = Omit<SelfCheckRow, 'name'>

const POSTPONED: Result = {
  level: 'skip',
  detail: 'проверка отложена: нет текущего соединения с сервером',
  advice: 'Повторите после подключения. Состояние TURN пока неизвестно.',
}

/** Settles with the first address of a relay, or when the time is over: one may still come after the gathering. */
function gather(connection: RTCPeerConnection): Promise<Result> {
  return new Promise((resolve) => {
    const found = new Set<string>()
    const limit = setTimeout(() => {
      const types = [...found].join(', ') || 'ничего'
      resolve({
        level: 'bad',
        detail: `реле не ответило за ${TURN_LIMIT_MS / 1000} с (нашли: ${types})`,
        advice: 'Проверьте сеть и ретрансляцию. Это не проверка слышимости звонка.',
      })
    }, TURN_LIMIT_MS)
    const settle = (result: Result) => {
      clearTimeout(limit)
      resolve(result)
    }
    connection.addEventListener('icecandidate', ({ candidate }) => {
      if (!candidate?.type) return
      found.add(candidate.type)
      if (candidate.type === 'relay')
        settle({ level: 'ok', detail: 'адрес через TURN получен; передача звука ещё не проверена' })
    })
    connection.addEventListener('icecandidateerror', ({ errorCode }) => {
      if (errorCode !== UNREACHABLE) log.warn('call', '[selfcheck] ICE error', { code: errorCode })
    })
    connection.createDataChannel('probe')
    connection
      .createOffer()
      .then((offer) => connection.setLocalDescription(offer))
      .catch(() => settle({ level: 'warn', detail: 'локальная проверка недоступна' }))
  })
}

/** Whether a relay, through which calls reach closed networks, answers now. */
export async function checkTurnRelay(): Promise<SelfCheckRow> {
  const row = (result: Result): SelfCheckRow => ({ name: 'Сервер ретрансляции (TURN)', ...result })
  const { client, account, sameConnection } = captureSession()
  const domain = getDomain()
  const stillOnline = () => useSession.getState().conn === 'online' && sameConnection() && getDomain() === domain
  if (!client || !account || !domain || !stillOnline()) return row(POSTPONED)

  const servers = await accountIceServers()
  if (!stillOnline()) return row(POSTPONED)
  if (!hasTurn(servers))
    return row({
      level: 'bad',
      detail: 'TURN не получен в текущем списке серверов',
      advice: 'Проверьте получение списка серверов и настройки ретрансляции.',
    })
  let connection: RTCPeerConnection | undefined
  try {
    connection = new RTCPeerConnection({ iceServers: servers })
    const result = await gather(connection)
    return row(stillOnline() ? result : POSTPONED)
  } catch {
    return row({ level: 'warn', detail: 'локальная проверка недоступна' })
  } finally {
    connection?.close()
  }
}
