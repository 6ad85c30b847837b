import { bareJid, isJidShaped, isTitleOf, jidResource, localPart } from '@/core/jid'
import { retryPendingMucDecrypt } from '@/core/ports'
import { russianOrder } from '@/core/russianOrder'
import { type Contact, type MucMember, type TroubledVoiceLink, withCabinKind } from '@/core/session/contact'
import { changeContact, findContact, patchContact, sameData } from '@/core/session/contactList'
import type { GetSession, RoomOperations, SetSession } from '@/core/session/sessionState'

const isFullJid = (jid: string | undefined): jid is string => isJidShaped(jid) && jidResource(jid) !== ''

const AFFILIATION_RANKS = new Map([
  ['owner', 3],
  ['admin', 2],
  ['member', 1],
])
const rankOf = (member: MucMember) => AFFILIATION_RANKS.get(member.affiliation) ?? 0

function without<T>(map: Readonly<Record<string, T>> | undefined, key: string): Record<string, T> {
  const { [key]: _, ...others } = map ?? {}
  return others
}

const withItem = (list: readonly string[] | undefined, item: string): string[] => [...new Set([...(list ?? []), item])]
/** A missing list stays missing. */
const withoutItem = (list: readonly string[] | undefined, item: string): string[] | undefined =>
  list?.filter((other) => other !== item)

/** One entry per person, under the highest role that the room's lists give them. */
function normalizeMembers(members: Parameters<RoomOperations['setMucMembers']>[1]): MucMember[] {
  const byJid = new Map<string, MucMember>()
  for (const { jid, nick, affiliation } of members) {
    const bare = bareJid(jid)
    const name = nick?.trim()
    const member: MucMember = { jid: bare, ...(name && { nick: name }), affiliation: affiliation || 'member' }
    const known = byJid.get(bare)
    if (bare && (!known || rankOf(member) > rankOf(known))) byJid.set(bare, member)
  }
  return [...byJid.values()].toSorted((a, b) => russianOrder.compare(a.nick || a.jid, b.nick || b.jid))
}

/** The troubled links after a call member's report; whoever isn't talking is in nobody's list. */
function nextVoicePairs(
  pairs: Readonly<Record<string, TroubledVoiceLink[]>> = {},
  nick: string,
  talking: boolean,
  reported: readonly TroubledVoiceLink[] | undefined,
): Record<string, TroubledVoiceLink[]> {
  if (talking) {
    if (!reported) return pairs
    return reported.length ? { ...pairs, [nick]: [...reported] } : without(pairs, nick)
  }
  return Object.fromEntries(
    Object.entries(without(pairs, nick))
      .map(([other, links]) => [other, links.filter((link) => link.nick !== nick)] as const)
      .filter(([, links]) => links.length > 0),
  )
}

function withOccupant(contact: Contact, nick: string, realJid: string | undefined): Partial<Contact> {
  const { kind = 'group', mucOccupants, mucOccupantJids, resources } = contact
  return {
    kind,
    mucOccupants: withItem(mucOccupants, nick),
    mucOccupantJids: realJid ? { ...mucOccupantJids, [nick]: bareJid(realJid) } : mucOccupantJids,
    resources: withItem(resources, `${bareJid(contact.jid)}/${nick}`),
    status: 'online',
  }
}

function withoutOccupant(contact: Contact, nick: string): Partial<Contact> {
  const resources = withoutItem(contact.resources, `${bareJid(contact.jid)}/${nick}`)
  return {
    kind: contact.kind ?? 'group',
    mucOccupants: withoutItem(contact.mucOccupants, nick),
    mucOccupantJids: contact.mucOccupantJids && without(contact.mucOccupantJids, nick),
    resources,
    status: resources?.length ? 'online' : 'offline',
  }
}

export function roomOperations(set: SetSession, get: GetSession): RoomOperations {
  const change = (room: string, edit: (contact: Contact) => Partial<Contact>) => {
    const { contacts } = get()
    const next = changeContact(contacts, room, (contact) => patchContact(contact, edit(contact)))
    if (next !== contacts) set({ contacts: next })
  }

  const setResources = (room: string, resources: Record<string, string>) => {
    const { mucOccupantResources: all } = get()
    const key = bareJid(room)
    if (Object.keys(resources).length) {
      if (!sameData(all[key], resources)) set({ mucOccupantResources: { ...all, [key]: resources } })
    } else if (Object.hasOwn(all, key)) set({ mucOccupantResources: without(all, key) })
  }

  const retryWaitingMessages = (room: string) => {
    queueMicrotask(() => {
      try {
        retryPendingMucDecrypt(bareJid(room))
      } catch {
        // They wait for the next arrival.
      }
    })
  }

  return {
    setMucJoined(room, mucJoined) {
      change(room, ({ kind = 'group' }) => ({ kind, mucJoined, ...(!mucJoined && { callVoicePairs: {} }) }))
      if (!mucJoined) setResources(room, {})
    },

    setMucAbsence: (room, mucAbsence) => change(room, () => ({ mucAbsence })),

    setMucOccupant(room, nick, present, realJid) {
      if (!nick) return
      const key = bareJid(room)
      const { contacts } = get()
      if (findContact(contacts, key))
        change(key, (contact) => (present ? withOccupant(contact, nick, realJid) : withoutOccupant(contact, nick)))
      else if (present) {
        // Only an arrival: the last "unavailable" of a room that was just left must not bring it back.
        const contact = withCabinKind({ jid: key, name: localPart(key), kind: 'group' })
        set({ contacts: [...contacts, { ...contact, ...withOccupant(contact, nick, realJid) }] })
      }
      const others = without(get().mucOccupantResources[key], nick)
      setResources(key, present && isFullJid(realJid) ? { ...others, [nick]: realJid } : others)
      if (present && realJid) retryWaitingMessages(key)
    },

    setMucMembers(room, members) {
      change(room, ({ kind = 'group' }) => ({ kind, mucMembers: normalizeMembers(members) }))
      retryWaitingMessages(room)
    },

    setMucOccupantColor(room, nick, color) {
      if (!nick) return
      change(room, ({ mucOccupantColors }) => ({
        mucOccupantColors: color ? { ...mucOccupantColors, [nick]: color } : without(mucOccupantColors, nick),
      }))
    },

    setMucCallState(room, nick, inCall, preparing = false, pairs) {
      if (!nick) return
      change(room, ({ callNicks, callPreparingNicks, callVoicePairs }) => {
        const pairsNow = nextVoicePairs(callVoicePairs, nick, inCall && !preparing, pairs)
        return {
          callPreparingNicks: (inCall && preparing ? withItem : withoutItem)(callPreparingNicks, nick),
          callNicks: (inCall ? withItem : withoutItem)(callNicks, nick),
          callVoicePairs: sameData(callVoicePairs ?? {}, pairsNow) ? callVoicePairs : pairsNow,
        }
      })
    },

    resetMucLive(room) {
      change(room, () => ({
        mucOccupants: [],
        mucOccupantJids: {},
        callNicks: [],
        callPreparingNicks: [],
        callVoicePairs: {},
      }))
      setResources(room, {})
    },

    getMucMemberBareJids(room) {
      const { contacts, jid } = get()
      const contact = findContact(contacts, room)
      const people = new Set([
        ...Object.values(contact?.mucOccupantJids ?? {}).map(bareJid),
        ...(contact?.mucMembers ?? []).map((member) => bareJid(member.jid)),
      ])
      people.delete(bareJid(jid))
      people.delete('')
      return [...people]
    },

    resolveMucOccupantJid(room, nick) {
      const contact = findContact(get().contacts, room)
      if (!nick || !contact) return undefined
      const jids = contact.mucOccupantJids ?? {}
      return Object.hasOwn(jids, nick) ? jids[nick] : contact.mucMembers?.find((member) => member.nick === nick)?.jid
    },

    resolveMucOccupantResource(room, nick) {
      const { contacts, mucOccupantResources } = get()
      const contact = findContact(contacts, room)
      if (!nick || !contact?.mucJoined || !contact.mucOccupants?.includes(nick)) return undefined
      const resources = mucOccupantResources[bareJid(room)] ?? {}
      const jids = contact.mucOccupantJids ?? {}
      if (!Object.hasOwn(resources, nick) || !Object.hasOwn(jids, nick)) return undefined
      const full = resources[nick]!
      return isFullJid(full) && bareJid(full) === jids[nick] ? full : undefined
    },

    setRoomSubject: (room, subject) =>
      change(room, ({ kind = 'group', name }) => {
        // Anybody in a group can set one. Named like a contact, it would stand in the list as another one of him.
        const isName = kind === 'cabin' ? subject !== '' : isTitleOf(subject, room)
        return { kind, subject, name: isName ? subject : name }
      }),
  }
}
