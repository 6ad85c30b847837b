import type { Element } from '@xmpp/client-core'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { fetchMamHistory } from '@/xmpp/archive/chatHistoryPages'
import { encryption } from '@/xmpp/ports'
import { getDelayStamp, stanzaIdsOf } from '@/xmpp/receiving/messageElement'

const MAX_PAGES = 25

/** Where everything up to the newest message of a room is known on this device: that message's id in its archive. */
const storageKey = (room: string) => `tremzorchat-room-sync:${bareJid(useSession.getState().jid)}:${room}`

function newestKnown(room: string): string | null {
  try {
    return localStorage.getItem(storageKey(room))
  } catch {
    return null
  }
}

function setNewestKnown(room: string, archiveId: string): void {
  try {
    localStorage.setItem(storageKey(room), archiveId)
  } catch {
    // the next join reads a little more again
  }
}

/** Rooms that miss nothing since they were joined. */
const complete = new Set<string>()

export const expectRoomHistory = (room: string): void => void complete.delete(room)

const archiveIdIn = (message: Element, room: string) => stanzaIdsOf(message).find(({ by }) => bareJid(by) === room)?.id

/** A room replays its last messages to whoever joins. Nothing is missing when a known one is among them. */
export function noteRoomReplay(message: Element): void {
  const room = bareJid(message.attrs.from)
  const archiveId = getDelayStamp(message) === undefined ? undefined : archiveIdIn(message, room)
  if (archiveId && archiveId === newestKnown(room)) complete.add(room)
}

/** A message of a room is in its chat now. */
export function noteRoomMessageKept(message: Element): void {
  const room = bareJid(message.attrs.from)
  const archiveId = archiveIdIn(message, room)
  if (archiveId && complete.has(room)) setNewestKnown(room, archiveId)
}

/**
 * Reads what a room's own replay of its last messages left out, newest first, until the newest known one comes up.
 * At once, since the keys of texts missed here are kept only while few follow them. A run that is cut off leaves the
 * newest known one where it was, so that the next join closes the whole gap.
 */
export async function readMissedRoomMessages(room: string): Promise<void> {
  if (!encryption.isReady() || complete.has(room)) return
  const known = newestKnown(room)
  let beforeId: string | undefined
  let newest: string | undefined
  try {
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      const page = await fetchMamHistory(room, { group: true, beforeId, keepCursor: true })
      newest ??= page.lastId
      beforeId = page.firstId
      if (page.complete || !beforeId || (known && page.archiveIds.includes(known))) break
    }
  } catch (error) {
    log.info('mam', 'room catch-up ended early', { room, error })
    return
  }
  if (newest) setNewestKnown(room, newest)
  complete.add(room)
}
