import { log } from '@/core/log/logger'
import { transferIceServers } from '@/media/ports'
import { sendP2pFileControl } from '@/media/transfer/sendSignal'
import { connectionLost, liftDeadline, setDeadline, type TransferRuntime } from '@/media/transfer/transferRuntime'
import { type P2pTransfer, useTransferStore } from '@/media/transfer/transferStore'

const CONNECT_MS = 45_000
const ROUTE_POLL_MS = 3000
const MAX_PENDING_ICE = 128

/** How the bytes travel. */
async function selectedRoute(pc: RTCPeerConnection): Promise<P2pTransfer['route']> {
  const reports = new Map<string, Record<string, unknown>>()
  try {
    for (const [id, report] of (await pc.getStats()) as ReadonlyMap<string, Record<string, unknown>>)
      reports.set(id, report)
  } catch {
    return 'unknown'
  }
  const all = [...reports.values()]
  const transport = all.find(({ type, selectedCandidatePairId: id }) => type === 'transport' && id)
  const pair =
    reports.get(transport?.selectedCandidatePairId as string) ??
    all.find(
      ({ type, selected, nominated, state }) =>
        type === 'candidate-pair' && (selected || nominated) && state === 'succeeded',
    )
  const types = [pair?.localCandidateId, pair?.remoteCandidateId].map((id) => reports.get(id as string)?.candidateType)
  if (types.includes('relay')) return 'relay'
  return types.some(Boolean) ? 'direct' : 'unknown'
}

/** Begins a connection to the other device. Rejects when the transfer was closed meanwhile. */
export async function createTransferConnection(runtime: TransferRuntime, device: string): Promise<RTCPeerConnection> {
  const { id, life } = runtime
  const { signal } = life
  setDeadline(
    runtime,
    CONNECT_MS,
    'Не удалось установить прямое соединение за 45 с. Оба устройства должны быть в сети.',
  )
  const iceServers = await transferIceServers()
  signal.throwIfAborted()
  const pc = new RTCPeerConnection({ iceServers, iceTransportPolicy: 'all' })
  runtime.pc = pc

  const noteRoute = async () => {
    const route = await selectedRoute(pc)
    if (route !== 'unknown' && !signal.aborted) useTransferStore.getState().patch(id, { route })
  }
  const poll = setInterval(() => {
    void noteRoute()
    // A transfer that stands still reports nothing, and would keep its last speed.
    if (Date.now() - runtime.shown.at > ROUTE_POLL_MS) useTransferStore.getState().patch(id, { speedBps: 0 })
  }, ROUTE_POLL_MS)
  signal.addEventListener('abort', () => clearInterval(poll))

  pc.addEventListener(
    'icecandidate',
    ({ candidate }) => {
      if (!candidate?.candidate) return
      sendP2pFileControl(device, { action: 'rtc-ice', id, candidate: candidate.toJSON() }).catch((error: unknown) =>
        log.warn('transfer', 'p2p-file ice send failed', error),
      )
    },
    { signal },
  )
  pc.addEventListener(
    'connectionstatechange',
    () => {
      if (pc.connectionState === 'connected') {
        liftDeadline(runtime)
        void noteRoute()
      } else if (pc.connectionState === 'failed' || pc.connectionState === 'closed')
        connectionLost(runtime, 'Соединение разорвалось – проверьте интернет и попробуйте снова.')
    },
    { signal },
  )
  return pc
}

/** Uses a candidate of the other device, as soon as its description is known. */
export async function takeIceCandidate(runtime: TransferRuntime, candidate: RTCIceCandidateInit): Promise<void> {
  const { pc, pendingIce } = runtime
  if (!pc?.remoteDescription) {
    if (pendingIce.length < MAX_PENDING_ICE) pendingIce.push(candidate)
    return
  }
  await pc
    .addIceCandidate(candidate)
    .catch((error: unknown) => log.warn('transfer', 'p2p-file addIceCandidate failed', error))
}

/** Called once the other device's description is set. */
export async function flushPendingIce(runtime: TransferRuntime): Promise<void> {
  for (const candidate of runtime.pendingIce.splice(0)) {
    if (runtime.life.signal.aborted) return
    await takeIceCandidate(runtime, candidate)
  }
}
