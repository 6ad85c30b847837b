import { affiliationIn, BELONGING } from '@/cabins/invites/inviteTrust'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { chatName } from '@/core/chatprefs/chatName'
import { onAnnounced } from '@/core/appBus'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { contactOf } from '@/core/session/contactOf'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'
import { captureSession } from '@/xmpp/client/captureSession'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

/**
 * Somebody with a new phone finds an invitation locked there. Whoever sent it learns why, and once the fingerprint is
 * compared it goes there by itself: the same one, so nobody reads it twice.
 */
export function openOnNewDevice(room: string, guest: string, sendAgain: () => Promise<void>): void {
  if (!hasUnconfirmedDevice(guest)) return
  const { sameAccount } = captureSession()
  const again = async () => {
    const listed = await fetchMucRoster(room)
    const mucMembers = listed.length > 0 ? listed : contactOf(room)?.mucMembers
    // It names the PIN, and he may have been put out since.
    if (sameAccount() && BELONGING.includes(affiliationIn({ mucMembers }, guest))) await sendAgain()
  }
  const stop = onAnnounced('tremzor-omemo-device-verified', ({ peer }) => {
    if (!sameAccount()) return stop()
    if (peer !== guest) return
    if (!hasUnconfirmedDevice(guest)) stop()
    again().catch((error: unknown) => log.warn('room', 'invitation not sent to a new device', error))
  })
  showToast(`Новое устройство: ${chatName(guest)}. Приглашение откроется там, когда вы сверите отпечаток.`, {
    until: (end) => {
      const look = () => !hasUnconfirmedDevice(guest) && end()
      const undo = [
        onAnnounced('tremzor-omemo-device-verified', look),
        onAnnounced('tremzor-omemo-device-list-changed', look),
      ]
      return () => undo.forEach((leave) => leave())
    },
    action: { label: 'Сверить отпечаток', onClick: () => openOmemoDevices(guest) },
  })
}
