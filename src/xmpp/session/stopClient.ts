import { goodbyeLimit } from '@/core/answerWithin'
import { log } from '@/core/log/logger'
import { withTimeout } from '@/core/withTimeout'
import { getXmpp, setXmpp } from '@/xmpp/client/sessionRuntime'
import { encryption } from '@/xmpp/ports'

const XMPP_STOP_TIMEOUT_MS = 5000
/** Limit for each step of closing: a dead connection must not use up the whole time. */
const CLOSE_STEP_MS = 2000

/** Stops the current client. Never rejects. */
export async function stopXmppClient(): Promise<void> {
  encryption.pauseAutomaticRepair()
  const client = getXmpp()
  if (!client) return
  setXmpp(null) // first, so that its last events count as outdated and start no second reconnect
  client.timeout = goodbyeLimit(CLOSE_STEP_MS)
  try {
    await withTimeout(client.stop(), XMPP_STOP_TIMEOUT_MS, 'XMPP_STOP_TIMEOUT')
  } catch (error) {
    try {
      client.socket?.end()
    } catch {
      // closed already
    }
    log.warn('xmpp', 'stop error', error)
  }
}
