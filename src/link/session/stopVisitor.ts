import { chatName } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import { showFailure } from '@/core/notify/showFailure'
import { revokeTrustedAccess } from '@/link/grants/trustedGrants'
import { revokeLinkPair } from '@/link/pairing/pairStore'
import { endLinkSession } from '@/link/session/endSession'
import { linkOwner, ownNumber } from '@/link/session/linkAccount'
import { getLinkSession } from '@/link/session/sessionState'
import { work } from '@/link/session/sessionWork'
import { stopEntries } from '@/link/session/stoppedEntries'

/** Without the pair neither a grant nor the password lets anybody in. */
async function shutOut(owner: string, number: string, peer: string): Promise<void> {
  revokeTrustedAccess(owner, number, peer)
  await revokeLinkPair(owner, number, peer)
  showToast('Доступ закрыт. Чтобы вернуть его, свяжите устройства в Линке заново.')
}

/** The owner's word to whoever sees his computer. Who had come in unasked must ask the next time. */
export function stopVisitor(): void {
  const [{ peer }, { unasked }] = [getLinkSession(), work]
  const [owner, number] = [linkOwner(), ownNumber()]
  endLinkSession()
  if (!unasked) return
  stopEntries(peer, true)
  showToast(`${chatName(peer)} теперь войдёт только с вашего разрешения.`, {
    sticky: true,
    action: {
      label: 'Закрыть ему доступ',
      onClick: () => void shutOut(owner, number, peer).catch((error: unknown) => showFailure(error)),
    },
  })
}
