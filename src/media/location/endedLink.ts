import { chatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { parseItem, writeItem } from '@/core/storedItem'
import { geoElement } from '@/media/location/geoElements'
import { openGeoMap, startGeoSession } from '@/media/location/geoLink'
import { hasGeoLink, useGeoSession } from '@/media/location/geoSession'
import { setMyGeoSharing } from '@/media/location/linkGps'
import { sendGeoControl } from '@/media/location/sendGeoControl'
import { encryption } from '@/xmpp/ports'

/*
 * A GPS link ends with the page, as when a phone needs the room. Whoever believes that he is followed home has to know
 * it, and so has whoever follows him.
 */

const keyOfAccount = () => `tremzor.gpsLink.${bareJid(useSession.getState().jid)}`

/** From now on it is known after a restart who saw the user. */
export const keepSeenBy = (): unknown =>
  useGeoSession.subscribe((link, before) => {
    if (Boolean(link?.mySharing) === Boolean(before?.mySharing)) return
    writeItem(keyOfAccount(), link?.mySharing ? JSON.stringify({ peer: link.peer, session: link.session }) : null)
  })

function shareAgain(peer: string, session: string): void {
  if (!hasGeoLink(peer)) startGeoSession(peer, { session, open: false })
  openGeoMap(peer) // which asks nobody anew
  setMyGeoSharing(true).catch((error: unknown) => showToast(userErrorText(error)))
}

/** To be called when encryption may have opened: another tab that shares would have the keys. */
export function tellEndedLink(): void {
  const { peer, session } = recordOf(parseItem(keyOfAccount()))
  if (typeof peer !== 'string' || typeof session !== 'string') return
  if (!encryption.canEncrypt() || useGeoSession.getState()?.mySharing) return
  writeItem(keyOfAccount(), null)
  sendGeoControl(peer, geoElement('geo-off', { session })).catch(() => {}) // there the age of the last place tells it, too
  showToast(`Связь GPS прервалась: в чате «${chatName(peer)}» ваше место больше не видно.`, {
    sticky: true,
    action: { label: 'Включить снова', onClick: () => shareAgain(peer, session) },
  })
}
