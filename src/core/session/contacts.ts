import { isArchiveCatchUpActive } from '@/core/session/archiveCatchUpActive'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, conversationKey, isCabinRoom, localPart, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import {
  dropQueuedChat,
  forgetMessageRecoveryAuthorization,
  formerContactHearers,
  leaveMuc,
  removeBookmark,
} from '@/core/ports'
import { serverNow } from '@/core/serverTime'
import { type Contact, isChat, isRoom, withCabinKind } from '@/core/session/contact'
import {
  changeContact,
  findContact,
  mergeContactList,
  patchContact,
  placeContact,
  rosterPeople,
} from '@/core/session/contactList'
import { rememberCleared } from '@/core/session/deletedHere'
import {
  buildHiddenChatMarker,
  hiddenChatMarker,
  hideChat,
  isHideableChat,
  unhideChat,
} from '@/core/session/hiddenChats'
import { standingIn } from '@/core/session/standing'
import { readAll, readAndEmpty, withTexts } from '@/core/session/unread'
import type { ContactOperations, GetSession, SetSession } from '@/core/session/sessionState'

/** What is left of a contact without his chat. */
const withoutChat = (contact: Contact): Contact => {
  const { jid, name, subscription, circles, resources, status, avatarUrl, profileLevel } = contact
  return { jid: bareJid(jid), name, subscription, circles, resources, status, avatarUrl, profileLevel }
}

/** An entry of a list about somebody whose chat was removed. One without a subscription only has his address. */
function withKnown(known: Contact | undefined, entry: Contact): Contact {
  if (!known) return entry
  return entry.subscription === undefined ? { ...entry, ...known } : { ...known, circles: undefined, ...entry }
}

/** Other people's usual programs ring first, further windows of this one last. */
function resourceRank(fullJid: string): number {
  const name = fullJid.toLowerCase()
  if (['snikket', 'conversations', 'siskin', 'monal'].some((client) => name.includes(client))) return 0
  return name.includes('tremzorchat') ? 2 : 1
}

async function inBackground(task: () => Promise<void>) {
  try {
    await task()
  } catch {
    // The server forgets an absent occupant by itself, and the bookmark goes with the next removal.
  }
}

export function contactOperations(set: SetSession, get: GetSession): ContactOperations {
  const isHidden = (jid: string) => Boolean(hiddenChatMarker(get().jid, jid))

  /** Texts can be there before their chat, when they come from the history of a former run. */
  const entering = (contact: Contact): Contact => {
    const { jid, messages } = get()
    return withTexts(bareJid(jid), contact, (jid && messages[conversationKey(jid, contact.jid)]) || [])
  }

  const change = (jid: string, edit: (contact: Contact) => Contact) => {
    for (const list of ['contacts', 'unlisted'] as const) {
      const before = get()[list]
      const next = changeContact(before, jid, edit)
      if (next !== before) set({ [list]: next })
    }
  }

  /** Who is listed again. */
  const takeUnlisted = (jid: string): Contact | undefined => {
    const { unlisted } = get()
    const known = findContact(unlisted, jid)
    if (known) set({ unlisted: unlisted.filter((contact) => contact !== known) })
    return known && withoutChat(known)
  }

  /** A contact for someone whom no list has named yet. */
  const buildContact = (jid: string, fields: Partial<Contact>): Contact => {
    const bare = bareJid(jid)
    const contact = withCabinKind({
      // A stranger's whole address tells him from a contact with the same name elsewhere.
      name: isRoom(fields) || isCabinRoom(bare) ? localPart(bare) : bare,
      ...takeUnlisted(bare),
      ...fields,
      jid: bare,
    })
    return entering(contact)
  }

  const removeWhere = (gone: (contact: Contact) => boolean) => {
    const { contacts, activeJid } = get()
    const left = contacts.filter((contact) => !gone(contact))
    if (left.length === contacts.length) return
    const closed = activeJid !== null && contacts.some((c) => gone(c) && sameBareJid(c.jid, activeJid))
    set({ contacts: left, ...(closed && { activeJid: null }) })
  }

  return {
    setContacts(list) {
      const { jid: account, contacts } = get()
      const staysAway = (entry: Contact) =>
        Boolean(hiddenChatMarker(account, entry.jid)) &&
        isHideableChat(account, entry.jid, entry) &&
        !findContact(contacts, entry.jid) // removed in another tab: this one goes on with it
      const people = list.map((entry) => withKnown(takeUnlisted(entry.jid), entry))
      const away = people.filter(staysAway)
      if (away.length > 0) set({ unlisted: [...get().unlisted, ...away.map(withoutChat)] })
      const next = mergeContactList(contacts, people.filter((entry) => !staysAway(entry)).map(entering))
      if (next !== contacts) set({ contacts: next })
    },

    removeContacts(jids) {
      const gone = new Set(jids.map(bareJid))
      const own = bareJid(get().jid)
      removeWhere((c) => !isRoom(c) && gone.has(bareJid(c.jid)) && bareJid(c.jid) !== own)
      for (const jid of gone) change(jid, (c) => patchContact(c, { subscription: undefined })) // his chat may be removed
      for (const hear of formerContactHearers) hear((person) => gone.has(person))
      // Also when nothing is noted: old messages that come from an archive would make him known again.
      for (const jid of gone) useChatPrefs.getState().patch(jid, { wroteTo: false })
    },

    pruneRoster(jids) {
      const roster = new Set(jids.map(bareJid))
      const left = rosterPeople(get()).filter(({ jid }) => !roster.has(bareJid(jid)))
      if (left.length) get().removeContacts(left.map(({ jid }) => jid))
      for (const hear of formerContactHearers) hear((person) => !roster.has(person)) // others left while this device was off
    },

    unlistRoom: (room) => removeWhere((c) => isRoom(c) && sameBareJid(c.jid, room)),

    setContactAvatar: (jid, avatarUrl) => change(jid, (c) => patchContact(c, { avatarUrl })),
    setProfileLevels(levels) {
      const { contacts } = get()
      let next = contacts
      for (const [jid, profileLevel] of levels)
        next = changeContact(next, jid, (contact) =>
          isRoom(contact) || contact.profileLevel === profileLevel ? contact : { ...contact, profileLevel },
        )
      if (next !== contacts) set({ contacts: next })
    },
    setContactName(jid, name) {
      if (name.trim()) change(jid, (c) => patchContact(c, { name: name.trim() }))
    },

    touchContact(jid, preview, ts) {
      const { contacts } = get()
      const known = findContact(contacts, jid)
      if (!known && isHidden(jid)) return
      const shown = { lastPreview: preview, lastTs: ts }
      const contact = known ? entering(patchContact(known, shown)) : buildContact(jid, shown)
      if (contact !== known) set({ contacts: placeContact(contacts, contact) })
      useChatPrefs.getState().setReadState(jid, { lastTs: ts })
    },

    totalUnread: () => get().contacts.reduce((sum, contact) => sum + (isChat(contact) ? (contact.unread ?? 0) : 0), 0),

    setActive(jid) {
      if (jid && isHidden(jid)) {
        get().allowChatBack(jid)
        const { contacts } = get()
        if (!findContact(contacts, jid)) set({ contacts: placeContact(contacts, buildContact(jid, {})) })
      }
      set({ activeJid: jid })
      if (jid && standingIn(jid) === 'end') get().markRead(jid)
    },

    setResourceOnline(fullJid, online) {
      if (!fullJid.includes('/')) return
      change(fullJid, (contact) => {
        const others = (contact.resources ?? []).filter((resource) => resource !== fullJid)
        const known = others.length < (contact.resources?.length ?? 0)
        const all = !online ? others : known ? contact.resources! : [...others, fullJid]
        const resources = all.toSorted((a, b) => resourceRank(a) - resourceRank(b))
        return patchContact(contact, { resources, status: resources.length ? 'online' : 'offline' })
      })
    },

    setChatState: (jid, state) =>
      change(jid, (c) =>
        patchContact(c, { chatState: state || undefined, chatStateAt: state ? Date.now() : undefined }),
      ),

    setMamMeta(jid, fields) {
      const { contacts } = get()
      if (findContact(contacts, jid)) change(jid, (c) => entering(patchContact(c, fields)))
      else if (!isHidden(jid)) set({ contacts: [...contacts, buildContact(jid, fields)] })
    },

    setMamLoading(jid, loading) {
      const { mamLoading } = get()
      if (Boolean(mamLoading[bareJid(jid)]) !== loading) set({ mamLoading: { ...mamLoading, [bareJid(jid)]: loading } })
    },

    allowChatBack: (jid) => unhideChat(get().jid, jid),

    removeChatLocal(jid) {
      const { jid: account, contacts, conn } = get()
      const peer = bareJid(jid)
      if (account && !forgetMessageRecoveryAuthorization(bareJid(account), peer)) {
        log.warn('history', 'Chat removal deferred: recovery authorization could not be removed')
        return
      }
      const contact = findContact(contacts, peer)
      if (isRoom(contact)) {
        // The nick goes with the contact, and the room knows us only by it.
        void inBackground(() => leaveMuc(peer, contact?.mucNick))
        void inBackground(() => removeBookmark(peer))
      }
      const key = account ? conversationKey(account, peer) : ''
      if (account && contact && isHideableChat(account, peer, contact)) {
        set({ unlisted: [...get().unlisted, withoutChat(contact)] })
        rememberCleared(account, peer, get().messages[key] ?? [], contact.lastTs) // it comes back without its past
        const useCurrentTime = isArchiveCatchUpActive() || conn !== 'online'
        hideChat(account, peer, buildHiddenChatMarker(get().messages[key] ?? [], serverNow(), useCurrentTime))
      }
      if (account) dropQueuedChat(peer, isRoom(contact))
      const read = isRoom(contact) ? readAll : readAndEmpty // a group returns with its past
      read(set, get, peer) // it would count again when the chat returns

      const left = get()
      const { [peer]: _room, ...mucOccupantResources } = left.mucOccupantResources
      const { [key]: _conversation, ...messages } = left.messages
      set({
        mucOccupantResources,
        contacts: left.contacts.filter((other) => bareJid(other.jid) !== peer),
        ...(account && { messages }),
        ...(account && sameBareJid(left.activeJid, peer) && { activeJid: null }),
      })
    },
  }
}
