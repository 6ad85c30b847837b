import { chatName, givenName } from '@/core/chatprefs/chatName'
import { bareJid, isCabinRoom, jidResource, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isRosterContact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import {
  cutNick,
  findGeoElement,
  type GeoName,
  LIVE_SESSION,
  readMovement,
  readNumber,
  readPoint,
  readStatus,
} from '@/media/location/geoElements'
import { openGeoMap, startGeoSession } from '@/media/location/geoLink'
import { takeHiding } from '@/media/location/liveSharing'
import { changeGeoPin, changeGeoSession, findGeoPin, putGeoPin, useGeoSession } from '@/media/location/geoSession'
import { continueTrack } from '@/media/location/geoTrail'
import { putDomvaraPosition, stopDomvaraPosition } from '@/media/location/peoplePositions'
import { geoIcon } from '@/media/map/mapIcons'
import type { GeoPoint } from '@/media/map/mercator'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'
import { isKnownOnceLoaded, isKnownPerson } from '@/xmpp/roster/knownPeople'

interface Sender {
  /** Bare JID of the contact or the room. */
  chat: string
  group: boolean
  /** The key of the pin. */
  key: string
  /** The key among all of one's people. */
  positionKey: string
  name: string
}

/** None for what another device of the user sent, or the room sent back. */
function senderOf({ attrs: { from, type } }: Element): Sender | undefined {
  const { contacts, jid } = useSession.getState()
  const chat = bareJid(from)
  const contact = findContact(contacts, chat)
  if (type !== 'groupchat') {
    const name = contact ? chatName(chat) : chat // a stranger elsewhere may be called like a friend
    return sameBareJid(chat, jid) ? undefined : { chat, group: false, key: chat, positionKey: chat, name }
  }
  const nick = jidResource(from)
  const own = nick.toLowerCase() === contact?.mucNick?.toLowerCase()
  return own ? undefined : { chat, group: true, key: nick, positionKey: `${chat}/${nick}`, name: nick }
}

/** What is written at a person. Whoever is no contact doesn't choose it: he might call himself "Мама". */
function nickOf({ chat, group, name }: Sender, { attrs }: Element): string {
  const given = givenName(group ? useSession.getState().resolveMucOccupantJid(chat, name) : chat)
  return !given && name === chat ? name : cutNick(given || attrs.nick || name)
}

function putPosition(sender: Sender, element: Element, point: GeoPoint): void {
  const { chat, group, positionKey, name } = sender
  const { icon, bat } = element.attrs
  putDomvaraPosition({
    key: positionKey,
    jid: group ? '' : chat,
    person: group ? useSession.getState().resolveMucOccupantJid(chat, name) : undefined,
    nick: nickOf(sender, element),
    name,
    ...point,
    ...readMovement(element),
    icon: geoIcon(icon).id,
    mine: false,
    sharing: true,
    ts: Date.now(),
    battery: readNumber(bat),
    room: group ? chat : undefined,
  })
}

const isContact = ({ chat }: Sender) => isRosterContact(personOf(chat))

/** Positions that go to all of one's people. */
function handleLivePosition(sender: Sender, element: Element): void {
  if (!(sender.group ? isCabinRoom(sender.chat) : isContact(sender))) return
  if (element.name === 'geo-off') return stopDomvaraPosition(sender.positionKey)
  const point = readPoint(element)
  if (point) putPosition(sender, element, point)
}

const linkWith = (chat: string) => {
  const link = useGeoSession.getState()
  return link?.peer === chat ? link : undefined
}

/**
 * Whether the device's link is the one with this chat. A link that the other side goes on with, though this device
 * doesn't know it, waits behind its button; but it never takes the place of one that the user needs.
 */
function ensureLink({ chat }: Sender, session = ''): boolean {
  const link = useGeoSession.getState()
  if (link?.peer === chat) return true
  if (link && (link.open || link.mySharing || link.pendingAsk)) return false
  startGeoSession(chat, { session, open: false })
  return true
}

function takePin(sender: Sender, element: Element, point: GeoPoint): void {
  const { icon, st, alt, bat, mx } = element.attrs
  const whose = { key: sender.key, mine: false }
  const before = findGeoPin(whose)
  const movement = readMovement(element)
  putGeoPin({
    ...whose,
    ...movement,
    ...continueTrack(before, point, { ...movement, maxSpeed: readNumber(mx) }),
    name: sender.name,
    nick: nickOf(sender, element),
    icon: geoIcon(icon).id,
    sharing: true,
    altitude: readNumber(alt),
    battery: readNumber(bat),
    status: readStatus(st || before?.status),
  })
}

/** Older versions never say a word to one's other devices. */
function takeOwnWord({ attrs: { from = '', type } }: Element, { name, attrs }: Element): void {
  if (name !== 'geo-off' || attrs.session !== LIVE_SESSION || type === 'groupchat' || from === getLocalJid()) return
  takeHiding(from, Number(attrs.at) || 0)
}

/** Another own device answered the question. Whoever forges that only takes a question away. */
function dropAnswered({ attrs: { session } }: Element): void {
  if (useGeoSession.getState()?.pendingAsk?.session === session) changeGeoSession({ pendingAsk: null })
}

type Handler = (sender: Sender, element: Element) => void

const handlers: Record<GeoName, Handler> = {
  'geo-ask'(sender, { attrs: { session = '' } }) {
    const { chat, key, name } = sender
    const pendingAsk = { chat, from: key, session, name }
    changeGeoSession(ensureLink(sender, session) ? { session, pendingAsk } : { pendingAsk })
  },

  'geo-ok'(sender, { attrs: { session } }) {
    if (!ensureLink(sender, session)) return
    if (session) changeGeoSession({ session })
    // Nobody opens a map on this screen who wasn't asked from here.
    const link = linkWith(sender.chat)
    if (!link?.proposed) return
    changeGeoSession({ unanswered: false })
    // He has turned to something else since: a map over it would take the next press.
    if (!link.open)
      showToast(`«Да» на связь GPS: ${sender.name}.`, {
        action: { label: 'Открыть карту', onClick: () => openGeoMap(sender.chat) },
      })
  },

  'geo-meet'(sender, element) {
    const { session, off } = element.attrs
    if (!ensureLink(sender, session)) return
    const meet = off === '1' ? null : readPoint(element)
    if (meet !== undefined) changeGeoSession({ meet })
  },

  'geo-status'({ chat, key }, { attrs: { kind } }) {
    if (linkWith(chat)) changeGeoPin({ key, mine: false }, { status: readStatus(kind) })
  },

  'geo-pos'(sender, element) {
    const { session } = element.attrs
    const onLink = ensureLink(sender, session)
    if (onLink && session && session !== useGeoSession.getState()?.session) changeGeoSession({ session })
    const point = readPoint(element)
    if (!point) return
    if (onLink) {
      changeGeoSession({ unanswered: false })
      takePin(sender, element, point)
    }
    if (linkWith(sender.chat)?.wanted || isContact(sender)) putPosition(sender, element, point)
  },

  'geo-off'({ chat, key, positionKey }) {
    stopDomvaraPosition(positionKey)
    if (linkWith(chat)) changeGeoPin({ key, mine: false }, { sharing: false })
  },
}

function take(sender: Sender, element: Element): void {
  const live = element.attrs.session === LIVE_SESSION && (element.name === 'geo-pos' || element.name === 'geo-off')
  if (live) handleLivePosition(sender, element)
  else handlers[element.name as GeoName](sender, element)
}

/** Before the contacts are there, a friend looks like a stranger. */
async function takeOnceKnown(message: Element, element: Element): Promise<void> {
  const { sameAccount } = captureSession()
  const known = await isKnownOnceLoaded(message.attrs.from!)
  const sender = senderOf(message)
  if (known && sameAccount() && sender) take(sender, element)
}

/** True for everything that belongs to maps, also when it is dropped: nothing of it is a text. */
export function handleGeoMessage(message: Element): boolean {
  const element = message.attrs.from ? findGeoElement(message) : undefined
  if (!element) return false
  const sender = senderOf(message)
  if (!sender && element.name === 'geo-ok') dropAnswered(element)
  if (!control.isAuthenticated(message)) return true
  if (!sender) takeOwnWord(message, element)
  else if (sender.group || isKnownPerson(sender.chat)) take(sender, element)
  else void takeOnceKnown(message, element)
  return true
}
