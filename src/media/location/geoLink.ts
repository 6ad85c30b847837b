import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { cutNick, geoElement, type GeoName, type GeoStatus } from '@/media/location/geoElements'
import {
  changeGeoPin,
  changeGeoSession,
  type GeoSession,
  MY_PIN,
  findGeoPin,
  useGeoSession,
} from '@/media/location/geoSession'
import { endLinkGps, sendMyGeoPosition } from '@/media/location/linkGps'
import { storedGeoIcon, storedGeoNick, storeGeoIcon, storeGeoNick } from '@/media/location/ownMapSign'
import { sendGeoControl } from '@/media/location/sendGeoControl'
import { geoIcon, geoIcons } from '@/media/map/mapIcons'
import type { GeoPoint } from '@/media/map/mercator'

/** A link with another chat takes the place of the one before, without a word to its other side. */
export function startGeoSession(peer: string, { session, open }: Pick<GeoSession, 'session' | 'open'>): void {
  endLinkGps()
  useGeoSession.setState(
    {
      peer,
      session,
      open,
      proposed: open,
      mySharing: false,
      myIcon: geoIcon(storedGeoIcon() || geoIcons[0]!.id).id,
      myNick: storedGeoNick(),
      myStatus: '',
      meet: null,
      pins: [],
      pendingAsk: null,
    },
    true,
  )
}

/** Tells the other side. What they miss, the next position or press brings. */
function tell(name: GeoName, attributes: Record<string, string | number | undefined>): void {
  const link = useGeoSession.getState()
  if (link) sendGeoControl(link.peer, geoElement(name, { session: link.session, ...attributes })).catch(() => {})
}

const tellMyPosition = () => void sendMyGeoPosition().catch(() => {})

/** The link whose question did not go out: it is put again when the user opens the map anew. */
let unasked: string | undefined

function ask(peer: string, session: string): void {
  unasked = undefined
  sendGeoControl(peer, geoElement('geo-ask', { session })).catch((error: unknown) => {
    log.warn('ui', 'geo ask failed', error)
    if (useGeoSession.getState()?.session !== session) return
    unasked = session
    showToast(`Предложение связи GPS не отправлено. ${errorText(error)}`)
  })
}

/** Shows the map with this chat, and asks the chat to join when it is a new one. */
export function openGeoMap(chat: string): void {
  const peer = bareJid(chat)
  const link = useGeoSession.getState()
  if (link?.peer === peer) {
    changeGeoSession({ open: true })
    if (link.session === unasked) ask(peer, unasked)
    return
  }
  const session = `g${Date.now().toString(36)}`
  startGeoSession(peer, { session, open: true })
  ask(peer, session)
}

/** Only hides it: whoever shares goes on. */
export const closeGeoMap = (): void => changeGeoSession({ open: false })

export function acceptGeoAsk(): void {
  const ask = useGeoSession.getState()?.pendingAsk
  if (!ask) return
  changeGeoSession({ pendingAsk: null, session: ask.session, open: true })
  tell('geo-ok', {})
}

export const dismissGeoAsk = (): void => changeGeoSession({ pendingAsk: null })

export function setMyGeoIcon(icon: string): void {
  if (!useGeoSession.getState()) return
  storeGeoIcon(icon)
  changeGeoSession({ myIcon: icon })
  changeGeoPin(MY_PIN, { icon })
  tellMyPosition()
}

export function setMyGeoNick(text: string): void {
  if (!useGeoSession.getState()) return
  const nick = cutNick(text)
  storeGeoNick(nick)
  changeGeoSession({ myNick: nick })
  changeGeoPin(MY_PIN, { nick: nick || findGeoPin(MY_PIN)?.name })
  tellMyPosition()
}

export function setMyGeoStatus(status: GeoStatus): void {
  changeGeoSession({ myStatus: status })
  changeGeoPin(MY_PIN, { status })
  tell('geo-status', { kind: status || 'off' })
}

export function setGeoMeetPoint(meet: GeoPoint | null): void {
  changeGeoSession({ meet })
  tell('geo-meet', meet ? { lat: meet.lat, lon: meet.lon } : { off: '1' })
}

/** The account changes or leaves. */
export function resetGeoSession(): void {
  endLinkGps()
  useGeoSession.setState(null, true)
}
