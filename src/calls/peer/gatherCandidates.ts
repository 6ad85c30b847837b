import { log } from '@/core/log/logger'

const ICE_GATHER_CAP_MS = 4500
/** Other relays may still answer after the first. */
const RELAY_SETTLE_MS = 250
/** After this an outside address is enough: a relay may never come. */
const SRFLX_WAIT_MS = 1500
const LOOK_EVERY_MS = 50

/**
 * Waits until the local description holds addresses that are good enough to be sent. Never fails: later ones travel on
 * their own.
 */
export function waitIceGathering(connection: RTCPeerConnection, capMs = ICE_GATHER_CAP_MS): Promise<void> {
  if (connection.iceGatheringState === 'complete') return Promise.resolve()
  const startedAt = performance.now()
  let relayAt: number | undefined

  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(cap)
      clearInterval(look)
      connection.removeEventListener('icegatheringstatechange', onState)
      resolve()
    }
    const onState = () => {
      if (connection.iceGatheringState === 'complete') finish()
    }
    const cap = setTimeout(() => {
      const state = connection.iceGatheringState
      log.warn('webrtc', 'ICE gather timeout - continue with current candidates', { state })
      finish()
    }, capMs)
    const look = setInterval(() => {
      const now = performance.now()
      const sdp = connection.localDescription?.sdp ?? ''
      if (sdp.includes(' typ relay')) relayAt ??= now
      const relayed = relayAt !== undefined && now - relayAt >= RELAY_SETTLE_MS
      const seenOutside = sdp.includes(' typ srflx') && now - startedAt >= SRFLX_WAIT_MS
      if (!relayed && !seenOutside) return
      const why = relayAt === undefined ? 'srflx' : 'relay'
      log.info('webrtc', 'ICE gather: enough to send', { why, ms: Math.round(now - startedAt) })
      finish()
    }, LOOK_EVERY_MS)
    connection.addEventListener('icegatheringstatechange', onState)
  })
}
