/*
 * Connects the cabins' handlers to ports that other code calls, so that code needn't import the
 * cabins. Nothing here is connected before wireCabins runs. Light checks are imported at once,
 * while the journal, the invite keeper, the catalog and the start tasks are fetched by dynamic
 * import at the moment they are needed.
 */
import { roomPin } from '@/cabinmedia/ports'
import { authenticatedRoomInvite, readRoomInvite } from '@/cabins/invites/inviteEnvelope'
import { bindSpaceHeadAccount, forgetMasterPassword } from '@/cabins/head/masterPassword'
import type { cabinDiagnostics } from '@/cabins/journal/cabinDiagnostics'
import { isCabinModStanza } from '@/cabins/moderation/moderationDoor'
import { afterStart } from '@/core/afterStart'
import { callCabins } from '@/callui/ports'
import { noteRecipientReview } from '@/crypto/ports'
import { callIqs, isPlainRoomInvite, messageTakers, roomInvites, spaceHead } from '@/xmpp/ports'
import { loadPart } from '@/core/partMissing'

/** What doesn't reach the journal is missing there, and nowhere else. */
function inJournal(add: (journal: typeof cabinDiagnostics) => void): void {
  // The arrow returns what `add` returns, so the catch covers a failed import, a throw in `add`
  // and a promise from it that rejects.
  void import('@/cabins/journal/cabinDiagnostics').then((journal) => add(journal.cabinDiagnostics)).catch(() => {})
}

/** Plugs the cabins into the rest. */
export function wireCabins(): void {
  callCabins.connect(() => async () => (await loadPart(import('@/cabins/rooms/roomForCall'))).roomForCall)
  roomInvites.authenticate.connect(authenticatedRoomInvite)
  roomInvites.keep.connect(async (...invite) => {
    // Unlike the journal's entries, a failure here, of the import or of the handling, rejects back
    // to whoever called the port.
    const { handleEncryptedRoomInvite } = await import('@/cabins/invites/keepInvite')
    await handleEncryptedRoomInvite(...invite)
  })
  isPlainRoomInvite.connect((message) => readRoomInvite(message) !== null)
  messageTakers.join(isCabinModStanza)
  spaceHead.bindAccount.connect(bindSpaceHeadAccount)
  spaceHead.forgetMasterPassword.connect(forgetMasterPassword)
  roomPin.connect(async (room) => (await import('@/cabins/catalog/roomCatalog')).roomPin(room))
  callIqs.noteRejected.connect((...signal) => inJournal((journal) => journal.signalRejected(...signal)))
  noteRecipientReview.connect((...failure) => inJournal((journal) => journal.recipientReviewError(...failure)))
  // inJournal answers nothing, so this task neither waits for the journal nor fails with it. The
  // two below return their promises.
  afterStart.join(() => inJournal((journal) => journal.start()))
  afterStart.join(async () => (await import('@/cabins/rooms/unfinishedRooms')).watchForUnfinishedRooms())
  afterStart.join(async () => (await import('@/cabins/list/watchCabins')).watchCabins())
}
