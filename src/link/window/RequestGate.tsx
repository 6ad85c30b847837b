import { useEffect } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { endLinkSession } from '@/link/session/endSession'
import { isIncomingRequest, showsLinkWindow } from '@/link/session/sessionDisplay'
import { useLinkSession } from '@/link/session/sessionState'
import { LinkSupportRequest } from '@/link/window/RequestCard'
import { LinkSessionPlaque } from '@/link/window/SessionPlaque'
import { Late, loadAhead } from '@/look/controls/Late'
import { inDialog } from '@/look/dialogs/inDialog'
import '@/link/link.css'
import './window.css'

/** The picture of the other computer and all that belongs to it. */
const loadWindow = async () => (await import('@/link/window/SessionWindow')).LinkSessionWindow

/** What a session shows outside of its own page. */
function LinkRequestGate({ onOpenLink }: { onOpenLink: () => void }) {
  const link = useLinkSession()
  if (isIncomingRequest(link))
    return <LinkSupportRequest key={`${link.peer} ${link.sid}`} link={link} onOpenLink={onOpenLink} />
  if (!showsLinkWindow(link)) return null
  const title = `Link – ${link.peerName || 'сеанс'}`
  return (
    <Late
      load={loadWindow}
      props={{ title }}
      onFailure={() => reportLocalError('link', 'screen')}
      frame={inDialog({ title, onClose: endLinkSession })}
    />
  )
}

export function LinkSurfaces({ onOpenLink }: { onOpenLink: () => void }) {
  // While the other side still answers.
  useEffect(() => void loadAhead(loadWindow).catch(() => {}), [])
  return (
    <>
      <LinkRequestGate onOpenLink={onOpenLink} />
      <LinkSessionPlaque />
    </>
  )
}
