import { type CabinMusic, type CabinStay, cabinStay, isCabinOpen } from '@/music/session/cabinSession'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'

interface CabinContext {
  stay: CabinStay
  music: CabinMusic
  isCurrent: () => boolean
  /** Throws when the account, the server connection, the cabin or its music is another one by now. */
  check: () => void
}

/** For steps over this connection that wait. Throws when no cabin of this account is open. */
export function cabinContext(): CabinContext {
  const stay = cabinStay()
  if (!stay || stay.account !== bareJid(useSession.getState().jid)) throw new Error('Сначала войдите в свою каюту')
  const { music } = stay
  const session = captureSession()
  const isCurrent = () => isCabinOpen(stay) && stay.music === music && session.sameConnection()
  const check = () => {
    if (!isCurrent()) throw new Error('Каюта или аккаунт сменились – действие отменено')
  }
  return { stay, music, isCurrent, check }
}
