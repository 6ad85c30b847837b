import { forgetRoom } from '@/cabins/catalog/roomCatalog'
import { dropCabin } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { removeBookmark } from '@/xmpp/rooms/bookmarks'

/** Takes a cabin out of everything that could bring it back: the contacts, the catalog and the bookmarks. */
export async function forgetCabin(jid: string): Promise<void> {
  const { check } = listAction()
  const room = bareJid(jid)
  const { contacts, removeChatLocal } = useSession.getState()
  dropCabin(room)
  if (findContact(contacts, room)) removeChatLocal(room)
  const noted = (what: string) => (error: unknown) => log.warn('room', what, { error })
  await Promise.all([
    forgetRoom(room).catch(noted('catalog forget failed')),
    removeBookmark(room).catch(noted('bookmark forget failed')),
  ])
  check()
  dropCabin(room) // a refresh that had read them before has named it once more
}
