import { reportLocalError } from '@/core/log/errorJournal'
import { useLinkSession } from '@/link/session/sessionState'
import { Late } from '@/look/controls/Late'

/** Loads ahead: a request and the emergency stop must not wait for the network. */
export const loadLinkSurfaces = async () => (await import('@/link/window/RequestGate')).LinkSurfaces

const unseen = () => null

/** Card, window and plaque of the session with another device. Nobody pays for them before there is one. */
export const LinkDoor = ({ onOpenLink }: { onOpenLink: () => void }) =>
  useLinkSession(({ phase }) => phase !== 'idle') && (
    <Late
      load={loadLinkSurfaces}
      props={{ onOpenLink }}
      onFailure={() => reportLocalError('link', 'screen')}
      frame={unseen}
    />
  )
