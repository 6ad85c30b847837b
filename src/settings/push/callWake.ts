import type { CallMedia } from '@/calls/lifecycle/callSession'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { PUSH_GATEWAY_NS, unkept } from '@/settings/push/gatewayRegistration'
import { currentPushContext } from '@/settings/push/pushContext'
import { xml } from '@/xmpp/client/createXmppClient'

/** A phone that sleeps doesn't hear the call itself. Never fails: who is awake hears it all the same. */
export async function wakePeerForCall(peer: string, sid: string, media: readonly CallMedia[]): Promise<void> {
  const context = currentPushContext()
  if (!context || !peer) return
  const call = xml(
    'call',
    { xmlns: PUSH_GATEWAY_NS },
    xml('to', {}, bareJid(peer)),
    xml('from', {}, context.account),
    xml('sid', {}, sid),
    xml('media', {}, media.join(',')),
  )
  try {
    const to = { type: 'chat', to: context.gateway, id: makeId('callwake') }
    await context.client.send(xml('message', to, call, ...unkept()))
    log.info('push', 'call wake sent', { peer, sid })
  } catch (error) {
    log.warn('push', 'call wake failed', error)
  }
}
