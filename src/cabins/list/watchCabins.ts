import { noteAllCabinNames } from '@/cabins/invites/ownCabinNames'
import { knownCabins } from '@/cabins/list/knownCabins'
import { refresh } from '@/cabins/list/refreshCabins'
import { followRoomEvents } from '@/cabins/list/roomEvents'
import { updateCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { cabinSession } from '@/cabins/ports'
import { GROUP_CABINS_NS } from '@/cabins/service/serviceRequest'
import { onAnnounced } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { eventTakers } from '@/xmpp/ports'
import { isCircleCabin, mucServiceHost } from '@/xmpp/rooms/roomJid'

const refreshNow = () => void refresh().catch((error: unknown) => log.warn('room', 'cabins refresh failed', { error }))

const noteNames = () =>
  void noteAllCabinNames().catch((error: unknown) => log.info('room', 'names not noted for a new device', { error }))

let isDue = false

/** After the task: a stanza changes the contact first and what else is known of the room later. */
function updateSoon(): void {
  if (isDue) return
  isDue = true
  queueMicrotask(() => {
    isDue = false
    updateCabinSnapshot()
  })
}

const cabinsAmong = (contacts: readonly Contact[]) =>
  contacts.filter(({ kind }) => kind === 'cabin').toSorted((a, b) => (a.jid < b.jid ? -1 : 1))

/** Contacts change with every text and typing mark anywhere: only another record of a cabin counts. */
function followContacts(): () => void {
  let cabins = cabinsAmong(useSession.getState().contacts)
  return useSession.subscribe((now, before) => {
    const cameOnline = now.conn === 'online' && before.conn !== 'online'
    let isNew = false
    if (now.contacts !== before.contacts) {
      const next = cabinsAmong(now.contacts)
      if (next.length !== cabins.length || next.some((cabin, place) => cabin !== cabins[place])) {
        const known = new Set(cabins.map(({ jid }) => jid))
        isNew = next.some(({ jid }) => !known.has(jid) && !isCircleCabin(jid))
        cabins = next
        updateSoon()
      }
    }
    if (now.conn === 'online' && (cameOnline || isNew)) refreshNow()
  })
}

/** The room service says that its lists changed, the account's server that the bookmarks did. */
function takeListNews(message: Element): boolean {
  const { from, to, type } = message.attrs
  const isFromService = type === 'headline' && from === mucServiceHost() && to === getLocalJid()
  const isFromUs = !from || from === bareJid(useSession.getState().jid)
  const changed = isFromService && message.getChild('changed', GROUP_CABINS_NS)
  const items = isFromUs && message.getChild('event', `${NS.PUBSUB}#event`)?.getChild('items')
  if (!changed && !(items && items.attrs.node === NS.BOOKMARKS2)) return false
  refreshNow()
  return true
}

let stop = () => {}

/** Keeps the list up to date from now on. */
export function watchCabins(): void {
  stop()
  const stops = [
    cabinSession.on(updateSoon),
    knownCabins.subscribe(updateSoon),
    followContacts(),
    followRoomEvents(),
    eventTakers.join(takeListNews),
    onAnnounced('tremzor-own-device-verified', noteNames),
  ]
  stop = () => stops.forEach((end) => end())
  updateSoon()
  if (useSession.getState().conn === 'online') refreshNow()
}
