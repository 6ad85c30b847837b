import { useOfflineIndicator } from '@/chat/list/useOfflineIndicator'
import { useSession } from '@/core/session/sessionStore'
import { useStatusWiring } from '@/settings/status/useStatusWiring'

/** Keeps what the program says of itself current. Draws nothing, so that no screen is drawn anew with the connection. */
export function StatusWiring() {
  const conn = useSession((session) => session.conn)
  const error = useSession((session) => session.error)
  useStatusWiring(conn, useOfflineIndicator(conn), error)
  return null
}
