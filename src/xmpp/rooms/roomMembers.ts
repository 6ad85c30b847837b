import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { MucMember } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { forgetRecipients } from '@/xmpp/rooms/bannedPeople'

const AFFILIATIONS = ['owner', 'admin', 'member'] as const

/** The number of the newest request by room: an older answer must not replace a newer one. */
const mucRosterGeneration = new Map<string, number>()

/** Null when the room doesn't tell. */
async function askFor(client: XmppClient, room: string, affiliation: string): Promise<MucMember[] | null> {
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation }))
  try {
    const answer = await client.iqCaller.request(xml('iq', { type: 'get', to: room, id: makeId('ma') }, query))
    const items = answer.getChild('query', NS.MUC_ADMIN)?.getChildren('item') ?? []
    return items.flatMap(({ attrs }) => {
      if (!attrs.jid) return []
      const nick = attrs.nick?.trim()
      return [{ jid: bareJid(attrs.jid), ...(nick && { nick }), affiliation: attrs.affiliation ?? affiliation }]
    })
  } catch (error) {
    log.debug('room', 'muc admin list', { room, aff: affiliation, err: error })
    return null
  }
}

/** Reads the room's members, whether they are there now or not. Empty when they aren't known. */
export async function fetchMucRoster(jid: string): Promise<readonly MucMember[]> {
  const { client, sameConnection } = captureSession()
  const room = bareJid(jid)
  if (!client) return []
  const generation = (mucRosterGeneration.get(room) ?? 0) + 1
  mucRosterGeneration.set(room, generation)
  const [outcasts, ...lists] = await Promise.all(
    ['outcast', ...AFFILIATIONS].map((affiliation) => askFor(client, room, affiliation)),
  )
  if (!sameConnection() || mucRosterGeneration.get(room) !== generation) return []
  // The user may have been offline when somebody was banned.
  if (outcasts?.length)
    forgetRecipients(
      room,
      outcasts.map((member) => member.jid),
    )

  const members = lists.flatMap((list) => list ?? [])
  const listed = new Set(members.map((member) => member.jid))
  const untold = new Set<string>(AFFILIATIONS.filter((_, index) => lists[index] === null))
  const before = contactOf(room)?.mucMembers ?? []
  members.push(...before.filter((member) => untold.has(member.affiliation) && !listed.has(member.jid)))
  if (members.length === 0) {
    log.info('room', 'muc roster empty or denied', { room })
    return []
  }
  useSession.getState().setMucMembers(room, members)
  log.info('room', 'muc roster', { room, n: members.length, jids: members.map((member) => member.jid) })
  return members
}

/**
 * Somebody who became a member since the list was read. One that isn't known yet comes whole from the room, with him.
 */
export function noteMember(room: string, jid: string, affiliation: string = 'member'): void {
  const members = contactOf(room)?.mucMembers ?? []
  const isNew = members.length > 0 && !members.some((member) => member.jid === bareJid(jid))
  if (isNew && AFFILIATIONS.some((known) => known === affiliation))
    useSession.getState().setMucMembers(room, [...members, { jid, affiliation }])
}
