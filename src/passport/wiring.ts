import { afterStart } from '@/core/afterStart'
import { signOutSteps } from '@/core/account/accountReset'
import { useContactLevel as contactLevelPort } from '@/look/ports'
import { forgetPassport, forgetTelegram } from '@/passport/binding/forgetPassport'
import { useContactLevel } from '@/passport/levels/contactLevels'

/** Plugs the passport into the rest. */
export function wirePassport(): void {
  signOutSteps.join(forgetPassport)
  signOutSteps.join(forgetTelegram)
  contactLevelPort.connect(useContactLevel)
  afterStart.join(async () => (await import('@/passport/levels/evolutionLoop')).startAvatarEvolution())
}
