import type { ConnectionStatus } from '@/shell/navigation/connectionStatus'

/** Tells a screen reader when the connection is lost; the passport's icon tells everyone else. */
export const StatusAnnouncement = ({ status }: { status: ConnectionStatus }) => (
  <span className="ui-unseen" aria-live="polite">
    {status.state === 'offline' && status.title}
  </span>
)
