import { reportLocalError } from '@/core/log/errorJournal'
import { isIncomingRequest, showsLinkWindow } from '@/link/session/sessionDisplay'
import { useLinkSession } from '@/link/session/sessionState'
import { LinkSupportRequest } from '@/link/window/RequestCard'
import { LinkSessionPlaque } from '@/link/window/SessionPlaque'
import { Late } from '@/look/controls/Late'
import '@/link/link.css'
import './window.css'

/** The picture of the other computer and all that belongs to it. */
const loadWindow = async () => (await import('@/link/window/SessionWindow')).LinkSessionWindow
const unseen = () => null

/** What a session shows outside of its own page. */
export function LinkRequestGate({ onOpenLink }: { onOpenLink: () => void }) {
  const link = useLinkSession()
  if (isIncomingRequest(link))
    return <LinkSupportRequest key={`${link.peer} ${link.sid}`} link={link} onOpenLink={onOpenLink} />
  return showsLinkWindow(link) ? (
    <Late
      load={loadWindow}
      props={{ title: `Link – ${link.peerName || 'сеанс'}` }}
      onFailure={() => reportLocalError('link', 'screen')}
      frame={unseen}
    />
  ) : null
}

export const LinkSurfaces = ({ onOpenLink }: { onOpenLink: () => void }) => (
  <>
    <LinkRequestGate onOpenLink={onOpenLink} />
    <LinkSessionPlaque />
  </>
)
