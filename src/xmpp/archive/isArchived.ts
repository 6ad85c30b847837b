import { conditionOf } from '@/core/errorText'
import { isRoomJid } from '@/core/session/contactOf'
import { queryArchive } from '@/xmpp/archive/archiveQuery'
import { connectedClient } from '@/xmpp/client/sessionRuntime'

const PAGE_SIZE = 100
const MAX_PAGES = 10

/**
 * Which of these ids, chosen by this account, a chat's archive has among its newest messages, or those since a time.
 * Rejects when it can't be asked now.
 */
export async function findArchived(chat: string, ids: readonly string[], since?: number): Promise<Set<string>> {
  const client = connectedClient()
  const start = since === undefined ? undefined : { start: new Date(since).toISOString() }
  const whose = isRoomJid(chat) ? { room: chat, filter: start } : { filter: { with: chat, ...start } }
  const found = new Set<string>()
  let before = ''
  for (let pages = 0; pages < MAX_PAGES && found.size < ids.length; pages++) {
    const { items, first } = await queryArchive(client, { prefix: 'mamf', ...whose, max: PAGE_SIZE, before })
    for (const { msg } of items) if (msg.attrs.id && ids.includes(msg.attrs.id)) found.add(msg.attrs.id)
    if (!first || items.length < PAGE_SIZE) break
    before = first
  }
  return found
}

/** The same for one message; an archive that refuses to answer keeps none. */
export async function isArchived(chat: string, id: string): Promise<boolean> {
  try {
    return (await findArchived(chat, [id])).has(id)
  } catch (error) {
    if (conditionOf(error)) return false
    throw error
  }
}
