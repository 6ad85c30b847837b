import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { conditionOf } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { connectedClient, getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'

/*
 * A lasting room stays when everybody has left, until its owner ends it. Whoever comes back into one and hears that he
 * made it knows that it had ended. Rooms of other programs may go with their last guest, and are meant to come again.
 */

/** What a room says of itself. Rejects when there is none. */
async function askRoom(jid: string): Promise<Element | undefined> {
  const client = connectedClient()
  const query = xml('query', { xmlns: NS.DISCO_INFO })
  const request = xml('iq', { type: 'get', to: bareJid(jid), id: makeId('rinf') }, query)
  const answer = await whileConnected(client, client.iqCaller.request(request), 'Not connected')
  return answer.getChild('query', NS.DISCO_INFO)
}

const GONE = ['item-not-found', 'gone']

export const mucRoomIsGone = (error: unknown): boolean => GONE.includes(conditionOf(error))

/** Null when the server gave no answer. */
export async function mucRoomExists(room: string): Promise<boolean | null> {
  try {
    await askRoom(room)
    return true
  } catch (error) {
    return mucRoomIsGone(error) ? false : null
  }
}

/** What its founder called it; empty where he noted nothing, as in earlier versions. */
export const givenTitle = (room: string): Promise<string> =>
  askRoom(room).then(
    (about) => about?.getChild('identity')?.attrs.name ?? '',
    () => '',
  )

/** Asked once for each room. */
export async function noteLasting(room: string): Promise<void> {
  if (isLasting(room)) return
  try {
    const features = (await askRoom(room))?.getChildren('feature') ?? []
    if (features.some(({ attrs }) => attrs.var === 'muc_persistent'))
      useChatPrefs.getState().patch(room, { lasting: true })
  } catch (error) {
    log.info('room', 'not known whether the room lasts', { room, error })
  }
}

/** Whether the room was there to stay: a return that makes it anew means that it had ended. */
export const isLasting = (room: string): boolean => useChatPrefs.getState().get(room).lasting === true

/** The user asks for a room of that name, whatever became of the former one. */
export const forgetLasting = (room: string): void => useChatPrefs.getState().patch(room, { lasting: undefined })

/** When the user last came back into each lasting room. */
const returns = perAccount(() => new Map<string, number>())

export function noteReturn(room: string): void {
  if (isLasting(room)) returns().set(room, performance.now())
}

/** As long as a slow line needs for what the first one says to the server. */
const REMOVED_WITHIN_MS = 10_000

/**
 * After a lost day all come back at once. The first one finds the room made anew, and removes it; whoever followed him
 * hears that its owner has ended it.
 */
export const isEmptyOneRemoved = (room: string): boolean =>
  performance.now() - (returns().get(room) ?? -Infinity) < REMOVED_WITHIN_MS

/** As its owner. */
export async function destroyRoom(jid: string, reason?: string): Promise<void> {
  const room = bareJid(jid)
  const client = getXmpp()
  if (!client) throw new Error('Нет сети')
  const destroy = xml('destroy', {}, reason && xml('reason', {}, reason))
  const query = xml('query', { xmlns: NS.MUC_OWNER }, destroy)
  await client.iqCaller.request(xml('iq', { type: 'set', to: room, id: makeId('mdel') }, query))
  log.info('room', 'комната снесена на сервере', { jid: room })
}
