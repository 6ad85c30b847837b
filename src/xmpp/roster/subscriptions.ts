import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isRosterContact } from '@/core/session/contact'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { connectedClient, getXmpp } from '@/xmpp/client/sessionRuntime'
import { demandLine } from '@/xmpp/sending/sendConfirmed'

/** Somebody asks to see our presence, or answers our own request. */
export function handleSubscriptionPresence(type: string, peer: string): void {
  if (!peer) return
  if (type === 'subscribed') log.info('roster', 'subscription approved by peer', { peer })
  else if (type === 'unsubscribed') log.info('roster', 'peer removed our subscription', { peer })
  else approveOrAsk(peer)
}

function approveOrAsk(peer: string): void {
  const store = useSession.getState()
  const contact = personOf(peer)
  // People who only wrote to us are in the contact list too, but nobody accepted them.
  if (!contact || !isRosterContact(contact)) {
    store.addSubRequest(peer)
    log.warn('roster', 'subscription request pending', { peer })
    return
  }
  const { subscription, circles } = contact
  const client = getXmpp()
  const answers = subscription === 'to' || subscription === 'both' ? ['subscribed'] : ['subscribed', 'subscribe']
  for (const type of answers)
    client
      ?.send(xml('presence', { to: peer, type }))
      .catch((error: unknown) => log.warn('roster', 'subscription answer failed', error))
  store.removeSubRequest(peer)
  log.info('roster', 'auto-approved known contact (circle)', { peer, circles })
}

export async function acceptSubRequest(jid: string): Promise<void> {
  const client = connectedClient()
  const peer = bareJid(jid)
  useSession.getState().allowChatBack(peer)
  await client.send(xml('presence', { to: peer, type: 'subscribed' }))
  await client.send(xml('presence', { to: peer, type: 'subscribe' }))
  await demandLine(client)
  useSession.getState().removeSubRequest(peer)
  log.info('roster', 'subscription accepted', { peer })
}

export async function declineSubRequest(jid: string): Promise<void> {
  const client = connectedClient()
  const peer = bareJid(jid)
  await client.send(xml('presence', { to: peer, type: 'unsubscribed' }))
  await demandLine(client)
  useSession.getState().removeSubRequest(peer)
  log.info('roster', 'subscription declined', { peer })
}
