import { bareJid, jidResource } from '@/core/jid'
import { contactOf } from '@/core/session/contactOf'
import { reactionsOf } from '@/core/session/reactions'
import { findStoredMessage } from '@/core/session/storedMessages'
import { readStoredList, writeStoredList } from '@/core/storedList'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { encryption } from '@/xmpp/ports'
import { allowedPeople, everyRoomReader } from '@/xmpp/sending/roomReaders'

/*
 * In a group a reaction goes to those who may read the user then. Whoever is let in afterwards, or has a new device
 * confirmed, may have the text already, and would count fewer hands below it than everybody else: he gets it then. For
 * the others it says nothing new.
 */

/** So many texts, and as many readers of each. */
const KEPT = 20

/** Lines: the group, the text, and who lacks the user's reactions to it. A device is named as `jid/id`. */
const storageKey = (account: string) => `tremzorchat-reacted-without:${account}`

/** The user's reactions to the text have left: remembers who got no key. */
export function noteLeftOut(account: string, room: string, targetId: string): void {
  const allowed = allowedPeople(account, room)
  const { members, awayMembers } = everyRoomReader(account, room)
  const leftOut = [...new Set([...members, ...awayMembers])].flatMap((jid) =>
    allowed.includes(jid) ? encryption.untrustedDevices(jid).map((id) => `${jid}/${id}`) : [jid],
  )
  const text = `${room}\n${targetId}\n`
  const others = readStoredList(storageKey(account)).filter((entry) => !entry.startsWith(text))
  const added = leftOut.length > 0 ? [text + leftOut.slice(-KEPT).join('\n')] : []
  writeStoredList(storageKey(account), [...others, ...added].slice(-KEPT))
}

/** People were let in, or devices confirmed: sends them what the user reacts with now. */
export function reactForLateReaders(account: string): void {
  const entries = readStoredList(storageKey(account))
  const due = entries.flatMap((entry) => {
    const [room = '', targetId = '', ...leftOut] = entry.split('\n')
    const allowed = allowedPeople(account, room)
    const mayRead = (who: string) =>
      allowed.includes(bareJid(who)) && (!jidResource(who) || encryption.isTrusted(bareJid(who), +jidResource(who)))
    if (contactOf(room)?.mucAbsence || !leftOut.some(mayRead)) return [] // nothing leaves for a group that he has left
    const text = findStoredMessage(room, targetId)
    return text ? [{ entry, room, targetId, text }] : []
  })
  if (due.length === 0) return
  writeStoredList(
    storageKey(account),
    entries.filter((entry) => !due.some((one) => one.entry === entry)),
  )
  for (const { room, targetId, text } of due) {
    const emojis = reactionsOf(text, account)
    const at = text.reactedAt?.[account]
    // Dated as before, it waits until the user has decided on everybody.
    if (at && emojis.length > 0)
      activeTextOutbox()?.change(room, { kind: 'reactions', targetId, emojis, before: emojis, at }, at)
  }
}
