import type { ConnectionStatus } from '@/shell/navigation/connectionStatus'

/** Tells a screen reader what needs attention; the passport's icon tells everyone else. */
export const StatusAnnouncement = ({ status }: { status: ConnectionStatus }) => (
  <span className="ui-unseen" aria-live="polite">
    {(status.state === 'offline' || status.state === 'human') && status.title}
  </span>
)
