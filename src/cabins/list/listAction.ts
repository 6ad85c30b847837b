import { type DeviceSession, deviceSession } from '@/cabins/deviceSession'
import { useSession } from '@/core/session/sessionStore'

const CHANGED = 'Аккаунт или соединение сменились – действие отменено'

/** What somebody does with the list ends with the connection on which he began. */
export function listAction(): DeviceSession {
  if (!useSession.getState().jid) throw new Error('Нет аккаунта')
  return deviceSession(CHANGED, CHANGED)
}
