import { hasTurn, iceServerUrls, sanitizeIceServers } from '@/calls/ice/iceServers'
import { errorText } from '@/core/errorText'

interface IceDiagnostics {
  /** Every address that was asked. */
  servers: string[]
  hasTurn: boolean
  /** How many own addresses were found, by their kind. */
  host: number
  srflx: number
  relay: number
  gatheringMs: number
  /** What it means, for the user. */
  verdict: string
  error?: string
}

type Findings = Omit<IceDiagnostics, 'verdict' | 'gatheringMs'>

function iceVerdict({ error, relay, srflx, hasTurn: announced }: Findings): string {
  if (error) return `Ошибка проверки: ${error}`
  if (relay > 0) return 'TURN отвечает: получены адреса реле. Связь с собеседником и передача звука ещё не проверены'
  if (announced && srflx > 0)
    return 'TURN указан, но релей не выдал (неверный логин, порт закрыт или сервер молчит). Внешний адрес виден – часть звонков соединится'
  if (announced) return 'Наружу не видно ничего, кроме своей сети: STUN не ответил. Проверьте интернет и firewall'
  return 'TURN-сервера нет. Звонок соединится, только если оба в одной сети или у сети «мягкий» NAT. Включите TURN на своём сервере'
}

const KINDS = { host: 'host', srflx: 'srflx', prflx: 'srflx', relay: 'relay' } as const

/** What the network lets calls do. Never rejects. */
export async function runIceDiagnostics(iceServers: readonly RTCIceServer[], limitMs = 8000): Promise<IceDiagnostics> {
  const clean = sanitizeIceServers(iceServers)
  const found: Findings = {
    servers: clean.flatMap(iceServerUrls),
    hasTurn: hasTurn(clean),
    host: 0,
    srflx: 0,
    relay: 0,
  }
  const startedAt = performance.now()
  let connection: RTCPeerConnection | undefined
  try {
    connection = new RTCPeerConnection({ iceServers: clean, iceTransportPolicy: 'all' })
    connection.createDataChannel('probe')
    await gather(connection, limitMs, (type) => found[KINDS[type]]++)
  } catch (error) {
    found.error = errorText(error)
  } finally {
    connection?.close()
  }
  const gatheringMs = Math.round(performance.now() - startedAt)
  const { error, ...counts } = found
  return { ...counts, gatheringMs, verdict: iceVerdict(found), ...(error && { error }) }
}

function gather(
  connection: RTCPeerConnection,
  limitMs: number,
  count: (type: RTCIceCandidateType) => void,
): Promise<void> {
  return new Promise((resolve) => {
    const limit = setTimeout(resolve, limitMs)
    connection.onicecandidate = ({ candidate }) => {
      if (candidate?.type) return count(candidate.type)
      if (candidate) return
      clearTimeout(limit)
      resolve()
    }
    connection.setLocalDescription().catch(() => {}) // then nothing is found until the limit
  })
}
