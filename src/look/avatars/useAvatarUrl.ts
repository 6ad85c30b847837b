import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { getCachedAvatarUrl, onAvatarChange } from '@/look/avatars/avatarRun'
import { requestAvatar } from '@/look/avatars/avatarSync'

/** The photo of a JID as a data URL, as it is now; null without one. */
export function useAvatarUrl(jid: string | null | undefined): string | null {
  const peer = bareJid(jid)
  const account = bareJid(useSession((session) => session.jid))
  const subscribe = useCallback((listener: () => void) => onAvatarChange(peer, listener), [peer])
  const url = useSyncExternalStore(subscribe, () => getCachedAvatarUrl(peer))
  useEffect(() => {
    if (peer && account) void requestAvatar(peer)
  }, [peer, account])
  return url
}
