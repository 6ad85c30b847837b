import type { CSSProperties } from 'react'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { shownNick } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { writerInRoom } from '@/core/session/roomAuthor'
import { useSession } from '@/core/session/sessionStore'
import { nickHue } from '@/xmpp/rooms/nickColor'

/** Under this key the chat preferences keep a colour that the user chose for somebody. */
export const nickColorKey = (room: string, nick: string): string => `${bareJid(room)}|${nick}`

/** The colour of somebody in a room: chosen here, announced there, or made from the name. */
export function useNickColor(room: string, nick: string): string | undefined {
  const chosen = useChatPrefs((prefs) => prefs.nickColors[nickColorKey(room, nick)])
  const announced = useSession((session) => {
    const colors = findContact(session.contacts, room)?.mucOccupantColors
    return colors && Object.hasOwn(colors, nick) ? colors[nick] : undefined
  })
  return nick ? chosen || announced || nickHue(nick) : undefined
}

/** What the author of a message in a room is called: the name given here, else the nick there. */
export function useNameInRoom(room: string, message: ChatMessage | undefined): string {
  const nick = message?.mucNick ?? ''
  const address = useSession((session) => (nick && message ? writerInRoom(session, room, message) : ''))
  return useChatPrefs(() => nameInRoom(room, nick, address))
}

interface NickProps {
  room: string
  nick: string
  /** What to show in place of the nick. */
  name?: string
}

export function Nick({ room, nick, name = nick }: NickProps) {
  const color = useNickColor(room, nick)
  return (
    <span className="nick" style={color ? ({ '--nick': color } as CSSProperties) : undefined}>
      {shownNick(name)}
    </span>
  )
}
