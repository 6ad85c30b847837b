import { conditionOf } from '@/core/errorText'
import { isRoomJid } from '@/core/session/contactOf'
import { queryArchive } from '@/xmpp/archive/archiveQuery'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const PAGE_SIZE = 100
const MAX_PAGES = 10

/**
 * Whether a chat's archive has a message under the id that this account chose for it, among the newest. Rejects when it
 * can't be asked now.
 */
export async function isArchived(chat: string, id: string): Promise<boolean> {
  const client = getXmpp()
  if (!client) throw new Error('Not connected')
  const whose = isRoomJid(chat) ? { room: chat } : { filter: { with: chat } }
  let before = ''
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const page = await queryArchive(client, { prefix: 'mamf', ...whose, max: PAGE_SIZE, before }).catch(
      (error: unknown) => {
        if (conditionOf(error)) return undefined // it keeps none
        throw error
      },
    )
    if (page?.items.some(({ msg }) => msg.attrs.id === id)) return true
    if (!page?.first || page.items.length < PAGE_SIZE) return false
    before = page.first
  }
  return false
}
