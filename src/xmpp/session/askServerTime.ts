/* XEP-0202: Entity Time */

import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { conditionOf } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { hasClockMoved, isServerTimeKnown, noteServerTime, readClocks, serverNow } from '@/core/serverTime'
import { withTimeout } from '@/core/withTimeout'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'

const ANSWER_MS = 15_000

/**
 * Asks the server for its time. Sent before the first presence, so that the answer comes before any live message and
 * nobody waits for it. Never rejects.
 */
export async function askServerTime(client: XmppClient): Promise<void> {
  const question = xml(
    'iq',
    { type: 'get', to: getDomain() ?? undefined, id: makeId('time') },
    xml('time', { xmlns: NS.TIME }),
  )
  const asked = readClocks()
  let time = NaN
  try {
    const answer = await withTimeout(client.iqCaller.request(question), ANSWER_MS, 'late') // it would tell a wrong time
    time = Date.parse(answer.getChild('time', NS.TIME)?.getChildText('utc') ?? '')
  } catch (error) {
    log.info('xmpp', 'server did not tell its time', error)
    // A lost connection proves nothing: the last known time still holds, unless the clock was changed.
    if (!conditionOf(error) && !hasClockMoved()) return
  }
  if (getXmpp() !== client) return
  noteServerTime(time, asked)
  if (isServerTimeKnown()) useChatPrefs.getState().endFuture(serverNow())
}
