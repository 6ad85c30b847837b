import { CABIN_NS, CABIN_VOICE_PAIRS_NS, MUJI_NS } from '@/cabinmedia/presence/cabinElement'
import { parseCabinPresence } from '@/cabinmedia/presence/cabinPresence'
import { normalizeVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { forgetAbsentPeople, setCabinPerson } from '@/cabinmedia/state/cabinMediaState'
import { childElements } from '@/core/elements'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { TroubledVoiceLink } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { isLoss } from '@/xmpp/rooms/lostRooms'

/** What a presence says of its sender's part in the room's call. */
export interface MujiPresenceInfo {
  inCall: boolean
  preparing: boolean
  /** The own presence. */
  self?: true
  /** The own presence, and the user is out of the room. */
  unavailable?: true
  /** The own presence, and the user talks there on another device: nobody hears this one. */
  elsewhere?: true
  /** Sent only because links changed. */
  pairUpdate?: true
  /** Put out of the room by somebody, not by a broken server connection. */
  thrownOut?: true
}

/** Where the server tells which device of a person talks in a room. */
const TALKING_DEVICE_NS = 'urn:tremzor:talking-device:1'

type MujiListener = (room: string, nick: string, info: MujiPresenceInfo) => void
const listeners = signal<Parameters<MujiListener>>()

/** Hears of every presence of an occupant, in the order in which they come. */
export const onMujiPresence = listeners.subscribe

function emitMujiPresence(room: string, nick: string, info: MujiPresenceInfo): void {
  listeners.tell(room, nick, info)
}

const THROWN_OUT = ['301', '307', '321', '322']

function childNamed(parent: Element | undefined, name: string, xmlns: string): Element | undefined {
  return parent?.getChild(name, xmlns) ?? childElements(parent).find((child) => child.name === name)
}

/** Takes what a member says into the session and the cabin's state. Any other nonsense reads as silence. */
export function handleMucCallPresence(presence: Element): false {
  const { from = '', type = 'available' } = presence.attrs
  const room = bareJid(from)
  const nick = jidResource(from)
  if (!nick) return false
  const user = presence.getChild('x', NS.MUC_USER)
  const codes = new Set(user?.getChildren('status').map(({ attrs }) => attrs.code))
  const self = codes.has('110') && ({ self: true } as const)
  const { setMucCallState } = useSession.getState()

  if (type === 'unavailable') {
    setMucCallState(room, nick, false)
    setCabinPerson(room, nick, null)
    const thrownOut = THROWN_OUT.some((code) => codes.has(code)) && !isLoss(codes)
    emitMujiPresence(room, nick, {
      inCall: false,
      preparing: false,
      ...(self && { self: true, unavailable: true }),
      ...(thrownOut && { thrownOut }),
    })
    return false
  }

  const cabin = presence.getChild('cabin', CABIN_NS)
  const muji = childNamed(presence, 'muji', MUJI_NS)
  const inCall = muji !== undefined
  const { mucOccupants = [nick], callNicks } = contactOf(room) ?? {}
  if (cabin) setCabinPerson(room, nick, parseCabinPresence(cabin.attrs))
  // A device that leaves the call says what it still shows. Here it is gone, and another one of his is left in the room.
  else if (!inCall && callNicks?.includes(nick)) setCabinPerson(room, nick, null)
  // The own presence comes last: by then the room has named everybody who is there.
  if (self) forgetAbsentPeople(room, mucOccupants)
  const preparing = childNamed(muji, 'preparing', MUJI_NS) !== undefined

  // Only where the room shows who he is: nobody else may speak of others' links.
  const told = user?.getChild('item')?.attrs.jid && type === 'available' && !self && !preparing
  const pairs = told ? muji?.getChild('voice-pairs', CABIN_VOICE_PAIRS_NS) : undefined
  const peers = pairs?.getChildren('peer', CABIN_VOICE_PAIRS_NS) ?? []
  const links: TroubledVoiceLink[] = normalizeVoiceLinks(
    peers.map(({ attrs }) => attrs),
    nick,
  )
  setMucCallState(room, nick, inCall, preparing, links)
  if (inCall) log.debug('call', 'muji presence', { room, nick, preparing })
  // What was on its way when this device entered the call tells of the time before.
  const talking = self && inCall && user?.getChild('talking', TALKING_DEVICE_NS)?.attrs.device
  emitMujiPresence(room, nick, {
    inCall,
    preparing,
    ...self,
    ...(talking && talking !== getLocalJid() && { elsewhere: true }),
    ...(pairs?.attrs.update === '1' && { pairUpdate: true }),
  })
  return false
}
