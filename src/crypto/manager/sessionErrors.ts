import { perAccount } from '@/core/account/perAccount'
import { deviceKey } from '@/crypto/manager/managerState'

/** Why the last session with a device wasn't built, by device key. Cleared by the next one that is. */
export const sessionErrors = perAccount(() => new Map<string, string>())

export const sessionError = (jid: string, deviceId: number): string | undefined =>
  sessionErrors().get(deviceKey(jid, deviceId))
