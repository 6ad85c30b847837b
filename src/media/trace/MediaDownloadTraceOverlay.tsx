import { useEffect } from 'react'
import { bareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'
import { DOWNLOAD_TRACE_PREFIX } from '@/media/download/saveAttachment'
import { ProcessTraceDialog } from '@/media/trace/ProcessTraceDialog'

interface ShownTrace {
  traceId?: string
  /** Bare JID of who made the download. */
  owner: string
}

const NONE: ShownTrace = { traceId: undefined, owner: '' }
const useShownTrace = observableStore<ShownTrace>(() => NONE)

/** Opens what a save did, for the account that made it and no other. */
export function showDownloadTrace(traceId: string, account: string): void {
  const owner = bareJid(account)
  if (!traceId.startsWith(DOWNLOAD_TRACE_PREFIX) || owner !== bareJid(useSession.getState().jid)) return
  useShownTrace.setState({ traceId, owner })
}

const close = () => useShownTrace.setState(NONE)

/** Stands once at the root of the window: the toasts that lead here outlive the chats. */
export function MediaDownloadTraceOverlay() {
  const { traceId, owner } = useShownTrace()
  const account = useSession((session) => bareJid(session.jid))
  useEffect(() => close, [account])
  return traceId && owner === account ? <ProcessTraceDialog traceId={traceId} onClose={close} /> : null
}
