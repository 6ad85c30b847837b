import { useEffect, useState } from 'react'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { onOpenScreenIntent, takeOpenScreenIntent } from '@/chat/drafts/openScreenIntent'

const listed = (room: string | null) => useCabinSnapshot.getState().rows.find(({ jid }) => jid === room)

/** The cabin that somebody else's call opened the section for, while it is in the list. */
export function useCabinDetails(onShow: () => void): { details?: CabinRow; closeDetails: () => void } {
  const [room, setRoom] = useState<string | null>(null)
  const isOnline = useSession(({ conn }) => conn === 'online')
  const details = useCabinSnapshot(({ rows }) => rows.find(({ jid }) => jid === room))
  useEffect(() => {
    const take = () => {
      const asked = bareJid(takeOpenScreenIntent('cabin')?.id)
      if (!listed(asked) || useSession.getState().conn !== 'online') return
      setRoom(asked)
      onShow()
    }
    take()
    return onOpenScreenIntent(take)
  }, [onShow])
  if (room && !(isOnline && details)) setRoom(null)
  return { details: isOnline ? details : undefined, closeDetails: () => setRoom(null) }
}
