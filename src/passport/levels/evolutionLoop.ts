import { type Contact, isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { setFields } from '@/core/setFields'
import { evolutionOwner } from '@/passport/levels/contactLevels'
import { AvatarEvolutionClient, evolutionContacts, isUnsupported, pageVisible } from '@/passport/levels/evolutionClient'
import { avatarEvolutionStore } from '@/passport/levels/evolutionStore'
import { evolutionToday } from '@/passport/levels/levelTable'

const SELF_MS = 60_000
const CONTACTS_MS = 300_000
const SYNC_MS = 30_000

let started = false

/** What decides whether somebody is asked about. */
const standing = (contact: Contact) => (isRoom(contact) ? 'room' : contact.subscription)

function isTodayCounted(): boolean {
  const { snapshot } = avatarEvolutionStore.getState()
  return snapshot?.login === true && snapshot.day === evolutionToday()
}

/** Keeps levels fresh while somebody looks at the program. Runs from the start to the end of the page. */
export function startAvatarEvolution(): void {
  if (started) return
  started = true
  let client: AvatarEvolutionClient | undefined
  let busy = false
  /** Something came up while a round went on. */
  let again = false
  let wantsVisit = false
  let asked = ''
  const last = { self: -Infinity, contacts: -Infinity, visit: -Infinity }

  const round = async (current: AvatarEvolutionClient) => {
    const now = performance.now()
    const visit = wantsVisit && !isTodayCounted() && now - last.visit >= SELF_MS
    if (visit || isTodayCounted()) wantsVisit = false
    try {
      if (visit || now - last.self >= SELF_MS) {
        last.self = now
        if (visit) last.visit = now
        await current.self(visit)
      }
      if (current.isCurrent && pageVisible() && now - last.contacts >= CONTACTS_MS) {
        last.contacts = now
        await current.contacts()
      }
    } catch (error) {
      if (!current.isCurrent) return
      if (visit) wantsVisit = true
      current.unsupported = isUnsupported(error)
      avatarEvolutionStore.setState({ status: 'unavailable' })
    }
  }
  const tick = async () => {
    const current = client
    if (!current || current.unsupported || !pageVisible()) return
    if (busy) {
      again = true
      return
    }
    busy = true
    await round(current)
    busy = false
    if (!again) return
    again = false
    void tick()
  }
  const sync = () => {
    const owner = evolutionOwner()
    if (avatarEvolutionStore.getState().owner !== owner)
      avatarEvolutionStore.setState({ owner, status: 'offline', snapshot: null })
    if (!client?.isCurrent) {
      const next = new AvatarEvolutionClient()
      client = next.isCurrent ? next : undefined
      if (client) {
        wantsVisit ||= pageVisible()
        setFields(last, { self: -Infinity, contacts: -Infinity, visit: -Infinity })
      }
      avatarEvolutionStore.setState({ status: client ? 'loading' : 'offline' })
    }
    if (!client) return
    const jids = evolutionContacts(useSession.getState().contacts, client.account).join('\n')
    if (jids !== asked) {
      asked = jids
      last.contacts = -Infinity
      client.applyLevels()
    }
    void tick()
  }
  const visit = () => {
    if (!pageVisible()) return
    wantsVisit = true
    sync()
  }
  // At each key press, on servers that count nothing too: no look at the contacts here.
  const visitIfMissing = () => {
    if (isTodayCounted()) return
    wantsVisit = true
    void tick()
  }

  // Contacts change with every text; whom to ask changes rarely, so one look a second is enough.
  let looking: ReturnType<typeof setTimeout> | undefined
  let seen = new Map<string, string | undefined>()
  const look = () => {
    looking = undefined
    const { contacts } = useSession.getState()
    if (contacts.length === seen.size && contacts.every((contact) => seen.get(contact.jid) === standing(contact)))
      return
    seen = new Map(contacts.map((contact) => [contact.jid, standing(contact)]))
    sync()
  }
  useSession.subscribe((now, before) => {
    if (now.jid !== before.jid || now.conn !== before.conn) sync()
    else if (now.contacts !== before.contacts) looking ??= setTimeout(look, 1000)
  })
  setInterval(sync, SYNC_MS)
  document.addEventListener('visibilitychange', visit)
  window.addEventListener('focus', visit)
  window.addEventListener('pointerdown', visitIfMissing)
  window.addEventListener('keydown', visitIfMissing)
  sync()
}
