/* XEP-0490: Message Displayed Synchronization. Its node tells the user's other devices how far each chat was read. */

import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { isBeyondOurKeys } from '@/core/protocol/omemoElements'
import { serverNow } from '@/core/serverTime'
import { isRoomJid } from '@/core/session/contactOf'
import { compareMessages } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { onLocalHistoryReady } from '@/xmpp/history/localHistory'

const NODE = NS.MDS_DISPLAYED
const NS_EVENT = 'http://jabber.org/protocol/pubsub#event'

/** The stanza id last read from or written to the node, by chat. */
const mdsDisplayedByPeer = perAccount(() => new Map<string, string>())
/** Marks whose message isn't loaded yet, by chat. */
const pendingMarks = perAccount(() => new Map<string, string>())
const node = perAccount(() => ({ configured: false }))
/** The connection over which the other devices' marks were read. */
let marksOver: XmppClient | undefined

/** Whether it is known what the user has read on other devices; those that are connected tell the rest. */
export const areMarksKnown = (): boolean => marksOver !== undefined && marksOver === getXmpp()
let boundToHistory = false

const NODE_OPTIONS = forOwnDevices('max')

const STEPS = {
  refused: 'MDS с publish-options не прошёл',
  configured: 'узел MDS перенастроен',
  'not configured': 'перенастроить узел MDS не вышло',
  'refused again': 'MDS не прошёл и после перенастройки',
}

/** Configures the node at most once per run: one made by another program may refuse the options. */
function mayConfigure(): boolean {
  const first = !node().configured
  node().configured = true
  return first
}

/** The stanza id up to which the user's devices know the chat as read. */
export const publishedMark = (chat: string): string | undefined => mdsDisplayedByPeer().get(chat)

/** By then its user has looked at the device that he had before, unless that one is gone. */
const NEW_DEVICE_MS = 7 * 24 * 3_600_000

/**
 * Whether texts that a new device can't open stand between the last one that the user's devices know as read and this one:
 * they are unread where they open. On the new device he has seen all there is to see.
 */
export function isPastUnread(chat: string, id: string): boolean {
  const { since = 0 } = useChatPrefs.getState().get(bareJid(useSession.getState().jid))
  if (serverNow() - since > NEW_DEVICE_MS) return false
  const list = messagesWith(chat)
  const placeIn = (name = '') => list.indexOf(findStoredMessage(chat, name)!)
  const between = list.slice(placeIn(publishedMark(bareJid(chat))) + 1, placeIn(id))
  return between.some((message) => !message.mine && !message.retracted && isBeyondOurKeys(message))
}

/**
 * Tells the user's other devices that the chat was read up to the message with that stanza id. Answers whether they
 * know it.
 */
export async function publishDisplayedMds(jid: string, stanzaId: string, { group = false } = {}): Promise<boolean> {
  const { client, account, sameConnection } = captureSession()
  const chat = bareJid(jid)
  if (mdsDisplayedByPeer().get(chat) === stanzaId) return true
  if (!client || !account || !stanzaId) return false
  const mark = xml('stanza-id', { xmlns: NS.SID, id: stanzaId, by: group ? chat : account })
  const content = xml('displayed', { xmlns: NODE }, mark)
  try {
    const way = await publishNode(
      client,
      { node: NODE, itemId: chat, content, options: NODE_OPTIONS, idPrefix: 'mds' },
      {
        configureAfter: mayConfigure,
        orPlainly: true,
        tell: (step, error) => (error ? log.warn('mam', STEPS[step], { error }) : log.info('mam', STEPS[step])),
      },
    )
    if (sameConnection()) mdsDisplayedByPeer().set(chat, stanzaId)
    if (way === 'at once') log.info('mam', 'MDS опубликован', { chat })
    else if (way === 'once configured') log.info('mam', 'MDS опубликован после перенастройки узла', { chat })
    else log.warn('mam', 'MDS записан без publish-options – узел может хранить мало', { chat })
    return true
  } catch (error) {
    log.warn('mam', 'MDS опубликовать не удалось', { error })
    return false
  }
}

/** Another device has read the chat up to that message: marks it read here too, or once the message is loaded. */
export function applyMdsDisplayed(chat: string, stanzaId: string): void {
  if (useSession.getState().markReadUpTo(chat, stanzaId)) {
    if (pendingMarks().get(chat) === stanzaId) pendingMarks().delete(chat)
    log.info('mam', 'MDS применён', { chat })
  } else {
    pendingMarks().set(chat, stanzaId)
    log.debug('mam', 'MDS отложен – сообщения ещё нет', { chat })
  }
}

export function applyPendingMds(): void {
  for (const chat of pendingMarks().keys()) applyPendingMdsOf(chat)
}

export function applyPendingMdsOf(chat: string): void {
  const mark = pendingMarks().get(chat)
  if (!mark) return
  applyMdsDisplayed(chat, mark)
  // Whoever looked at the chat before that text was here has published an older mark over it.
  const [further, published] = [mark, publishedMark(chat) ?? ''].map((id) => findStoredMessage(chat, id))
  if (!further || !published || compareMessages(further, published) <= 0) return
  const group = isRoomJid(chat)
  void publishDisplayedMds(chat, assignedId(further, group ? chat : bareJid(useSession.getState().jid)) ?? '', {
    group,
  })
}

/** At each sign-in, once the account's stored chats are there. */
export function applyPendingMdsWhenHistoryReady(): void {
  if (boundToHistory) return
  boundToHistory = true
  onLocalHistoryReady(() => {
    boundToHistory = false
    log.info('mam', 'локальная история готова – применяем отложенный MDS', { count: pendingMarks().size })
    applyPendingMds()
  })
}

/** Answers how many chats the items named. */
function applyItems(items: Element | undefined): number {
  let count = 0
  for (const item of items?.getChildren('item') ?? []) {
    const chat = bareJid(item.attrs.id)
    const stanzaId = item.getChild('displayed', NODE)?.getChild('stanza-id', NS.SID)?.attrs.id
    if (!chat || !stanzaId) continue
    mdsDisplayedByPeer().set(chat, stanzaId)
    applyMdsDisplayed(chat, stanzaId)
    count += 1
  }
  return count
}

/** Reads the whole node after signing in. */
export async function readMdsAtLogin(stillWanted: () => boolean = () => true): Promise<number> {
  const { client, sameConnection } = captureSession()
  const isWanted = () => sameConnection() && stillWanted()
  if (!client || !isWanted()) return 0
  try {
    const request = xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node: NODE }))
    const answer = await client.iqCaller.request(xml('iq', { type: 'get', id: makeId('mdsq') }, request))
    if (!isWanted()) return 0
    const count = applyItems(answer.getChild('pubsub', NS.PUBSUB)?.getChild('items'))
    log.info('mam', 'MDS прочитан при входе', { count })
    return count
  } catch (error) {
    log.info('mam', 'MDS-узел не прочитан', { error })
    return 0
  } finally {
    marksOver = client
  }
}

/**
 * Another device of the user read further. Only the own account may say so: contacts can publish a node of that name
 * too.
 */
export function handleMdsEvent(message: Element): boolean {
  const items = message.getChild('event', NS_EVENT)?.getChild('items')
  if (items?.attrs.node !== NODE) return false
  const { from } = message.attrs
  if (!from || bareJid(from) === bareJid(useSession.getState().jid)) applyItems(items)
  return true
}
