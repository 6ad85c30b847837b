import { bareJid } from '@/core/jid'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { keepStoredList, readStoredList } from '@/core/storedList'

/* A bookmark doesn't tell a channel from a group, so the device stores which rooms the account created as channels. */

const storageKey = () => `tremzorchat-channels:${bareJid(useSession.getState().jid)}`

export const kindOfBookmarked = (room: string): Contact['kind'] =>
  readStoredList(storageKey()).includes(room) ? 'channel' : 'group'

export function rememberRoomKind(room: string, kind: 'group' | 'channel'): void {
  const others = readStoredList(storageKey()).filter((other) => other !== room)
  keepStoredList(storageKey(), kind === 'channel' ? [...others, room] : others)
}
