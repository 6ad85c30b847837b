import { type Call, untilOver } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { callReport } from '@/calls/report/callReport'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { hurryReconnects } from '@/xmpp/client/sessionRuntime'

/*
 * From the invitation until both hear each other, each side waits for the other's next word, which is lost when the
 * server connection of either side breaks. So the last one is said again with each new connection, and whenever the
 * peer repeats his own.
 */

/** Nobody waits longer for the next word. */
const HURRY_MS = 60_000

const isOnline = () => useSession.getState().conn === 'online'

/** To be called once for each call, before the first word. */
export function repeatWithEachLine(call: Call): void {
  hurryReconnects(Date.now() + HURRY_MS)
  const stop = useSession.subscribe(({ conn }, before) => {
    if (conn === 'online' && before.conn !== 'online') sayAgain(call)
  })
  untilOver(call, stop)
}

/** Says the next word. Rejects when it was refused, but not when only the server connection broke. */
export async function say(call: Call, word: () => Promise<void>): Promise<void> {
  call.lastWord = word
  const { sameConnection } = captureSession()
  try {
    await word()
  } catch (error) {
    if (sameConnection() && isOnline()) throw error
    callReport('warn', 'связь с сервером пропала – повторим, когда вернётся')
  }
}

/** The peer has it already, or waits for it. */
export function sayAgain(call: Call): void {
  if (!isGoing(call) || !call.lastWord) return
  callReport('info', 'повторяем последний сигнал')
  call.lastWord().catch((error: unknown) => log.warn('call', 'the last word stays unheard', error))
}
