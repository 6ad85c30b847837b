import { normalizeInviteAnswer } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { detectPlatform } from '@/core/platform/detect'
import { acceptIncoming } from '@/calls/lifecycle/answerCall'
import { type Call, untilOver } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { rejectIncoming } from '@/calls/lifecycle/endCall'
import { isUnanswered } from '@/calls/lifecycle/noAnswer'
import { nativeCallScreen } from '@/calls/ports'

const LOOK_EVERY_MS = 500

/** While a call rings, the user may answer it on the phone's own screen. */
export function watchNativeAnswer(call: Call): void {
  untilOver(call, () => {
    nativeCallScreen.hide().catch((error: unknown) => log.warn('call', 'incoming call notification stays', error))
  })
  if (detectPlatform() !== 'android') return
  const look = async () => {
    if (!isUnanswered(call.session)) return
    const intent = await nativeCallScreen.takeIntent()
    const { id, peerJid } = call.session
    const isOurs = intent && (!intent.sid || intent.sid === id) && (!intent.from || bareJid(intent.from) === peerJid)
    if (!isOurs || !isGoing(call) || !isUnanswered(call.session)) return
    const answer = normalizeInviteAnswer(intent.action)
    if (answer === 'accept') await acceptIncoming()
    else if (answer === 'decline') rejectIncoming()
  }
  const timer = setInterval(() => void look().catch(() => {}), LOOK_EVERY_MS)
  untilOver(call, () => clearInterval(timer))
}
