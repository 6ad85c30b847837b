import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import { statusTitle } from '@/settings/status/statusTexts'

/** Tells a screen reader what needs attention; the passport's icon tells everyone else. */
export const StatusAnnouncement = ({ status }: { status: ConnectionStatus }) => (
  <span className="ui-unseen" aria-live="polite">
    {(status.state === 'offline' || status.state === 'human') && statusTitle(status)}
  </span>
)
