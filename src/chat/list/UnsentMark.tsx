import { DeliveryMark } from '@/chat/messages/DeliveryMark'
import { useSession } from '@/core/session/sessionStore'
import { filesTo, useFileOutbox } from '@/media/outbox/fileOutbox'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { awaitsApproval } from '@/xmpp/sending/roomReaders'

/** Says in the list of chats that something of one's own hasn't left, and won't with the connection alone. */
export function UnsentMark({ jid, isRoom }: { jid: string; isRoom: boolean }) {
  const text = useTextOutbox((outbox) => outbox.stuck[jid])
  const file = useFileOutbox(({ files }) => {
    const stuck = filesTo(jid, files).findLast(({ error }) => error !== '')
    return stuck && (stuck.held ? 'failed' : 'retrying')
  })
  const isOnline = useSession(({ conn }) => conn === 'online')
  const state = text ?? (file === 'failed' || isOnline ? file : undefined)
  const isForGroup = isRoom && state === 'reader'
  const needsApproval = useSession((session) => isForGroup && awaitsApproval(session.jid ?? '', jid))
  if (!state) return null
  return <DeliveryMark state={isForGroup ? (needsApproval ? 'approval' : 'members') : state} />
}
