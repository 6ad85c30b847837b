import { isIncomingRequest, showsLinkWindow } from '@/link/session/sessionDisplay'
import { useLinkSession } from '@/link/session/sessionState'
import { LinkSupportRequest } from '@/link/window/RequestCard'
import { LinkSessionPlaque } from '@/link/window/SessionPlaque'
import { LinkSessionWindow } from '@/link/window/SessionWindow'
import '@/link/link.css'
import './window.css'

/** What a session shows outside of its own page. */
export function LinkRequestGate({ onOpenLink }: { onOpenLink: () => void }) {
  const link = useLinkSession()
  if (isIncomingRequest(link))
    return <LinkSupportRequest key={`${link.peer} ${link.sid}`} link={link} onOpenLink={onOpenLink} />
  return showsLinkWindow(link) ? <LinkSessionWindow title={`Link – ${link.peerName || 'сеанс'}`} /> : null
}

export const LinkSurfaces = ({ onOpenLink }: { onOpenLink: () => void }) => (
  <>
    <LinkRequestGate onOpenLink={onOpenLink} />
    <LinkSessionPlaque />
  </>
)
