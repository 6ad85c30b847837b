import { perAccount } from '@/core/account/perAccount'
import { chatName } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import { showFailure } from '@/core/notify/showFailure'
import { isViewersPress } from '@/link/desk/heldInput'
import { findUsableGrant } from '@/link/grants/trustedGrants'
import { endLinkSession } from '@/link/session/endSession'
import { shutOut } from '@/link/session/formerContacts'
import { linkOwner, ownCardOpen, ownNumber, pairWith } from '@/link/session/linkAccount'
import { getLinkSession } from '@/link/session/sessionState'
import { stopEntries } from '@/link/session/stoppedEntries'

async function close(owner: string, number: string, peer: string): Promise<void> {
  await shutOut(owner, number, peer)
  showToast('Доступ закрыт. Чтобы вернуть его, свяжите устройства в Линке заново.')
}

/** What the notice's button does, by person: who is stopped each week has one notice, not four. */
const closings = perAccount(() => new Map<string, () => void>())

/**
 * The owner's word to whoever is at his computer, or is just coming in. Who could be back with one press, by password or
 * grant, must ask the next time: also when he was let in by the owner before. Unless he pressed the button himself, in
 * the picture: nobody may be there to let him in again.
 */
export function stopVisitor(press: { screenX: number; screenY: number }): void {
  const { peer, caller } = getLinkSession()
  const [owner, number] = [linkOwner(), ownNumber()]
  const mayReturn = ownCardOpen() || findUsableGrant(owner, number, peer, pairWith(peer)) !== null
  endLinkSession()
  if (!peer || caller || !mayReturn || isViewersPress(press)) return
  stopEntries(peer, true)
  const onClick =
    closings().get(peer) ?? (() => void close(owner, number, peer).catch((error: unknown) => showFailure(error)))
  closings().set(peer, onClick)
  showToast(`${chatName(peer)} теперь войдёт только с вашего разрешения.`, {
    sticky: true,
    action: { label: 'Закрыть ему доступ', onClick },
  })
}
