import { onTestFinished } from 'vitest'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { collectMamResult } from '@/xmpp/archive/archiveQuery'
import { handleMdsEvent, readMdsAtLogin } from '@/xmpp/markers/displayedSync'
import { archive, displayedMarkers, encryption, eventTakers, handleChatMessage, rooms } from '@/xmpp/ports'
import { handleChatMessage as handleMessage } from '@/xmpp/receiving/handleMessage'
import { loadBookmarksAndJoin } from '@/xmpp/rooms/bookmarks'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

/** What stands for an encrypted text here: everybody can open it. */
export const sealed = (text: string): Element[] => [
  xml(
    'encrypted',
    { xmlns: NS.OMEMO },
    xml('header', { sid: '1' }, xml('key', { rid: '1' })),
    xml('payload', {}, text),
  ),
  xml('store', { xmlns: NS.HINTS }),
]

/** Connects sending, receiving, archive and rooms to the session until the test ends. */
export function plugMessaging(): void {
  plug(encryption.isReady, () => true)
  plug(encryption.canEncrypt, () => true)
  plug(encryption.getDeviceId, () => 1)
  plug(encryption.encryptMessage, (_to, text) => Promise.resolve(sealAnswer(...sealed(text))))
  plug(encryption.decryptMessage, (message) =>
    Promise.resolve(message.getChild('encrypted')?.getChildText('payload') ?? null),
  )
  plug(handleChatMessage, handleMessage)
  onTestFinished(eventTakers.join(handleMdsEvent))
  plug(displayedMarkers.readAtLogin, (stillWanted) => readMdsAtLogin(stillWanted).then(() => {}))
  plug(archive.collectResult, collectMamResult)
  plug(archive.catchUp, catchUpArchive)
  plug(rooms.handlePresence, handleMucPresence)
  plug(rooms.loadBookmarksAndJoin, loadBookmarksAndJoin)
}
