import { bareJid } from '@/core/jid'
import { sameItems } from '@/core/sameItems'
import { isRoom, type Contact } from '@/core/session/contact'
import type { ConnectionOperations, GetSession, SessionFields, SetSession } from '@/core/session/sessionState'

export const initialSession: SessionFields = {
  jid: null,
  conn: 'idle',
  error: null,
  contacts: [],
  unlisted: [],
  mucOccupantResources: {},
  subRequests: [],
  activeJid: null,
  messages: {},
  uploadProgress: {},
  mamLoading: {},
}

/** Presence belongs to one connection: whoever leaves meanwhile is never reported as gone. */
function withoutPresence(contact: Contact): Contact {
  if (contact.status === 'offline' && !contact.resources?.length) return contact
  return { ...contact, resources: [], status: 'offline' }
}

function withoutLiveRoom(contact: Contact): Contact {
  const live =
    contact.mucJoined ||
    contact.mucAbsence ||
    contact.mucOccupants?.length ||
    contact.callNicks?.length ||
    contact.callPreparingNicks?.length ||
    contact.mucMembers?.length ||
    Object.keys(contact.mucOccupantJids ?? {}).length ||
    Object.keys(contact.callVoicePairs ?? {}).length
  if (!isRoom(contact) || !live) return contact
  return {
    ...contact,
    mucJoined: false,
    mucAbsence: undefined,
    mucOccupants: [],
    mucOccupantJids: {},
    callNicks: [],
    callPreparingNicks: [],
    callVoicePairs: {},
    mucMembers: [],
  }
}

export function connectionOperations(set: SetSession, get: GetSession): ConnectionOperations {
  /** Any step away from a running connection. */
  const disconnected = (change: Partial<SessionFields>) => {
    const { conn, contacts, unlisted } = get()
    const still = contacts.map((contact) => {
      const absent = withoutPresence(contact)
      return conn === 'online' ? withoutLiveRoom(absent) : absent
    })
    set({
      ...change,
      contacts: sameItems(still, contacts) ? contacts : still,
      unlisted: unlisted.map(withoutPresence),
      mucOccupantResources: {},
    })
  }

  return {
    setConnecting: (jid) => disconnected({ conn: 'connecting', error: null, ...(jid ? { jid } : {}) }),
    setOnline: (jid) =>
      set({ conn: 'online', jid, error: null, ...(jid === get().jid ? {} : { mucOccupantResources: {} }) }),
    setError: (text) => disconnected({ conn: 'error', error: text }),
    noteStreamError: (text) => set(get().conn === 'online' ? { error: text } : { conn: 'error', error: text }),
    setOffline: ({ clearJid = true } = {}) => disconnected({ conn: 'offline', ...(clearJid ? { jid: null } : {}) }),
    setReconnecting: () => disconnected({ conn: 'reconnecting' }),
    reset: () => set(initialSession),

    addSubRequest(jid) {
      const { subRequests } = get()
      const bare = bareJid(jid)
      if (bare && !subRequests.includes(bare)) set({ subRequests: [...subRequests, bare] })
    },
    removeSubRequest(jid) {
      const { subRequests } = get()
      const bare = bareJid(jid)
      if (subRequests.includes(bare)) set({ subRequests: subRequests.filter((other) => other !== bare) })
    },
    setUploadProgress(chat, percent) {
      const { [chat]: _before, ...others } = get().uploadProgress
      set({ uploadProgress: percent === null ? others : { ...others, [chat]: percent } })
    },
  }
}
