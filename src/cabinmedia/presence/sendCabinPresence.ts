import { cabinElement, mujiElement } from '@/cabinmedia/presence/cabinElement'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { bareJid } from '@/core/jid'
import { contactOf } from '@/core/session/contactOf'
import { useSettings } from '@/core/settings/settingsStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const NICK_COLOR_NS = 'urn:tremzor:nick-color'

const voicePresenceRooms = new Set<string>()

/** Whether the user is in the room's voice, or entering it: all his presences there say so. */
const isCabinVoiceRoom = (room: string): boolean => voicePresenceRooms.has(bareJid(room))

export function setVoicePresenceRoom(room: string, on: boolean): void {
  if (on) voicePresenceRooms.add(bareJid(room))
  else voicePresenceRooms.delete(bareJid(room))
}

/** For the presences that others send to the room: a rejoin mustn't end the call, nor hide a screen. */
export function voicePresenceChildren(room: string): Element[] {
  if (isCabinVoiceRoom(room)) return [mujiElement(room), cabinElement(room)]
  const { room: shown, sharing, watchingScreen } = cabinScreenState()
  return bareJid(room) === shown && (sharing || watchingScreen) ? [cabinElement(room)] : []
}

/** Without the "#" it is no colour here, unlike in the presences of the room's own making. */
function colorElement(): Element | false {
  const value = useSettings.getState().nickColor.trim()
  return /^#[0-9a-f]{6}$/i.test(value) && xml('color', { xmlns: NICK_COLOR_NS, value })
}

/** Tells the room how the user takes part; `muji`: in its call. */
export async function sendCabinPresence(room: string, muji?: Element): Promise<void> {
  const client = getXmpp()
  if (!client) throw new Error('Нет соединения')
  const jid = bareJid(room)
  const nick = contactOf(jid)?.mucNick
  if (!nick) throw new Error('Мы не в группе')
  await client.send(xml('presence', { to: `${jid}/${nick}` }, colorElement(), muji, cabinElement(jid)))
}
