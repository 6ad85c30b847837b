/* XEP-0199: XMPP Ping */

import { conditionOf } from '@/core/errorText'
import { NS } from '@/core/namespaces'
import { hasClockMoved } from '@/core/serverTime'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { noteXmppAlive } from '@/xmpp/ports'
import { askServerTime } from '@/xmpp/session/askServerTime'

const PING_INTERVAL_MS = 25_000
const PING_TIMEOUT_MS = 15_000
const LIVENESS_INTERVAL_MS = 15_000
/** A ping answered this recently still proves that the connection works. */
const FRESH_MS = 10_000

interface Keepalive {
  probe(): void
  stop(): void
}

let running: Keepalive | null = null

/** Informs the Android service that restarts a dead program. */
function reportXmppAlive(alive: boolean): void {
  try {
    noteXmppAlive(alive)
  } catch {
    // a failed report must not harm the connection
  }
}

/** An error reply counts as an answer: only silence means that the connection is lost. */
async function answersPing(client: XmppClient): Promise<boolean> {
  const id = `ping-${Date.now().toString(36)}`
  try {
    await client.iqCaller.request(xml('iq', { type: 'get', id }, xml('ping', { xmlns: NS.PING })), PING_TIMEOUT_MS)
    return true
  } catch (error) {
    return conditionOf(error) !== ''
  }
}

/**
 * Watches the current client until it is replaced. `onRecover` runs when a check found that the connection still works.
 */
export function startXmppPing(onLoss: () => void, onRecover: () => void): void {
  clearKeepalive()
  const client = getXmpp()
  if (!client) return

  let busy = false
  let lastPingAt = -Infinity
  let succeeded = false
  let resumePending = false

  const recover = () => {
    if (!resumePending) return
    resumePending = false
    onRecover()
  }

  async function ping(watched: XmppClient): Promise<void> {
    if (getXmpp() !== watched || busy) return
    if (performance.now() - lastPingAt < FRESH_MS) {
      if (succeeded) recover()
      return
    }
    busy = true
    lastPingAt = performance.now()
    const answered = await answersPing(watched)
    busy = false
    if (running !== keepalive || getXmpp() !== watched) return
    succeeded = answered
    if (answered) {
      if (hasClockMoved()) void askServerTime(watched)
      return recover()
    }
    resumePending = false
    reportXmppAlive(false)
    onLoss()
  }

  const pings = setInterval(() => void ping(client), PING_INTERVAL_MS)
  const liveness = setInterval(() => reportXmppAlive(getXmpp() === client), LIVENESS_INTERVAL_MS)
  const keepalive: Keepalive = {
    probe() {
      resumePending = true
      void ping(client)
    },
    stop() {
      clearInterval(pings)
      clearInterval(liveness)
    },
  }
  running = keepalive
  reportXmppAlive(true)
}

function clearKeepalive(): void {
  running?.stop()
  running = null
}

export function stopXmppPing(): void {
  clearKeepalive()
  reportXmppAlive(false)
}

/** Checks the connection after the device slept: a dead one is found at once, a working one runs the recovery. */
export function probeXmppAfterResume(): void {
  running?.probe()
}
