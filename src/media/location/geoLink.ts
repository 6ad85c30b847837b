import { answerWithin, goodbyeLimit } from '@/core/answerWithin'
import { chatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isRoomJid } from '@/core/session/contactOf'
import { showToast } from '@/core/notify/toast'
import { cutNick, geoElement, type GeoName, type GeoStatus } from '@/media/location/geoElements'
import {
  changeGeoPin,
  changeGeoSession,
  type GeoSession,
  MY_PIN,
  findGeoPin,
  hasGeoLink,
  useGeoSession,
} from '@/media/location/geoSession'
import { endLinkGps, sendMyGeoPosition, setMyGeoSharing } from '@/media/location/linkGps'
import { tellAnswered } from '@/media/location/ownDevices'
import { storedGeoIcon, storedGeoNick, storeGeoIcon, storeGeoNick } from '@/media/location/ownMapSign'
import { sendGeoControl } from '@/media/location/sendGeoControl'
import { geoIcon, geoIcons } from '@/media/map/mapIcons'
import type { GeoPoint } from '@/media/map/mercator'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

const GOODBYE_MS = 3000

/** A link with another chat takes the place of the one before, where nobody sees the user any more. */
export function startGeoSession(peer: string, { session, open }: Pick<GeoSession, 'session' | 'open'>): void {
  endLinkGps()
  const before = useGeoSession.getState()
  if (before?.mySharing) {
    tell('geo-off', {})
    showToast(`В чате «${chatName(before.peer)}» ваше место больше не видно.`)
  }
  useGeoSession.setState(
    {
      peer,
      session,
      open,
      proposed: open,
      unanswered: open,
      wanted: open,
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
    showToast(`Предложение связи GPS не отправлено. ${userErrorText(error)}`)
  })
}

/**
 * A friend who hasn't confirmed this device doesn't see its question. Once he has, he greets it, as for a call: then he is
 * asked again.
 */
function askOnceConfirmed(peer: string, session: string): void {
  const { client } = captureSession()
  const take = ({ name, attrs: { from, to, type } }: Element) => {
    if (name !== 'presence' || type || to !== getLocalJid() || bareJid(from) !== peer) return
    const link = useGeoSession.getState()
    if (link?.session === session && link.unanswered) ask(peer, session)
    else client?.removeListener('stanza', take)
  }
  client?.on('stanza', take)
}

/** Shows the map with this chat, and asks the chat to join when it is a new one. */
export function openGeoMap(chat: string): void {
  const peer = bareJid(chat)
  const link = useGeoSession.getState()
  if (link?.peer === peer) {
    changeGeoSession({ open: true, wanted: true })
    if (link.session === unasked) ask(peer, unasked)
    return
  }
  const session = `g${Date.now().toString(36)}`
  startGeoSession(peer, { session, open: true })
  ask(peer, session)
  if (!isRoomJid(peer)) askOnceConfirmed(peer, session) // there everybody greets everybody, all day
}

/** Only hides it: whoever shares goes on. */
export const closeGeoMap = (): void => changeGeoSession({ open: false })

export function acceptGeoAsk(): void {
  const link = useGeoSession.getState()
  if (!link?.pendingAsk) return
  const { chat, session } = link.pendingAsk
  if (chat !== link.peer) startGeoSession(chat, { session, open: false })
  changeGeoSession({ pendingAsk: null, session, open: true, wanted: true })
  tell('geo-ok', {})
  tellAnswered(session)
}

export function dismissGeoAsk(): void {
  const ask = useGeoSession.getState()?.pendingAsk
  if (!ask) return
  changeGeoSession({ pendingAsk: null })
  tellAnswered(ask.session)
}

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

/** The user signs out: whoever sees him on the map learns it while the connection is still there. */
export async function sayGeoGoodbye(): Promise<void> {
  if (useGeoSession.getState()?.mySharing)
    await answerWithin(goodbyeLimit(GOODBYE_MS), () => setMyGeoSharing(false), undefined)
}

/** The account changes or leaves. */
export function resetGeoSession(): void {
  endLinkGps()
  useGeoSession.setState(null, true)
}

/** The chat goes from here: whoever isn't listed any more mustn't go on seeing where the user is. */
export async function endGeoLinkWith(chat: string): Promise<void> {
  if (hasGeoLink(chat)) await sayGeoGoodbye()
  if (hasGeoLink(chat)) resetGeoSession()
}
