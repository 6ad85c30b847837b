import { reportLocalError } from '@/core/log/errorJournal'
import { showFailure } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'
import { useLinkSession } from '@/link/session/sessionState'
import { Late } from '@/look/controls/Late'

/** Loads ahead: a request and the emergency stop must not wait for the network. */
export const loadLinkSurfaces = async () => (await loadPart(import('@/link/window/RequestGate'))).LinkSurfaces

const unseen = () => null

/** Else a request, or the way to stop a session, would stay away without a word. */
function tellFailure(error: unknown): void {
  reportLocalError('link', 'screen')
  showFailure(error)
}

/** Card, window and plaque of the session with another device. Nobody pays for them before there is one. */
export const LinkDoor = ({ onOpenLink }: { onOpenLink: () => void }) =>
  useLinkSession(({ phase }) => phase !== 'idle') && (
    <Late load={loadLinkSurfaces} props={{ onOpenLink }} onFailure={tellFailure} frame={unseen} />
  )
