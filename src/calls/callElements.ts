/* XEP-0353: Jingle Message Initiation */

import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'
import type { Element } from '@/xmpp/client/createXmppClient'

const STEPS = ['propose', 'proceed', 'reject', 'retract', 'accept', 'ringing', 'finish', 'busy']

/** The step of a call that a message holds. Part of the first load, so it knows nothing more of calls. */
export const callElementOf = (message: Element): Element | undefined =>
  childElements(message).find(
    ({ name, attrs: { xmlns } }) =>
      (xmlns === NS.JINGLE_MESSAGE && STEPS.includes(name)) || (xmlns === NS.CALL_ENCRYPTED && name === 'request'),
  )
