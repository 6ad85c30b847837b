import { keptItems } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { observableStore } from '@/core/observableStore'
import { serverNow } from '@/core/serverTime'
import { rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { textList } from '@/core/settings/normalize'
import { formerChoice } from '@/media/location/formerChoice'

/*
 * Whether this device shows the user's place, and to whom. Each device decides for itself, and each account on it:
 * nothing that anybody else could write decides who sees the user.
 */

export interface PlaceChoice {
  /** Whose choice it is: a bare JID, or empty. */
  account: string
  geoShare: boolean
  /** When he switched that on here, or hid himself everywhere. */
  at: number
  /** When he last hid himself everywhere from here, also if he has shown himself here since. */
  hiddenAt: number
  /** Bare JIDs that see his place while `geoShare` is on; none before he has said whom. */
  geoSeenBy?: readonly string[]
  /** Bare JIDs that don't, not in a cabin either. */
  geoDeny: readonly string[]
}

const PREFIX = 'tremzor.place.'
const stored = keptItems('tremzor.place', PREFIX, (key) => follow(key))

function readChoice(): PlaceChoice {
  const account = bareJid(useSession.getState().jid)
  const text = account && stored.read(PREFIX + account)
  const { geoShare, at, hiddenAt, geoSeenBy, geoDeny } = recordOf(
    text ? parseJson(text) : account && formerChoice(account),
  )
  return {
    account,
    geoShare: geoShare === true,
    at: Number(at) || 0,
    hiddenAt: Number(hiddenAt) || 0,
    geoSeenBy: geoSeenBy === undefined ? undefined : textList(geoSeenBy),
    geoDeny: textList(geoDeny),
  }
}

export const usePlaceChoice = observableStore<PlaceChoice>(readChoice)

/** Another tab of the account has decided. */
function follow(key: string | null): void {
  if (key === PREFIX + usePlaceChoice.getState().account) usePlaceChoice.setState(readChoice(), true)
}
if (typeof window !== 'undefined') window.addEventListener('storage', ({ key }) => follow(key))
useSession.subscribe(({ jid }) => {
  if (bareJid(jid) !== usePlaceChoice.getState().account) usePlaceChoice.setState(readChoice(), true)
})

function change(changes: Partial<PlaceChoice>): void {
  const { account, ...choice } = { ...usePlaceChoice.getState(), ...changes }
  if (!account) return
  stored.write(PREFIX + account, JSON.stringify(choice))
  usePlaceChoice.setState(changes)
}

const without = (list: readonly string[], people: readonly string[]) => list.filter((jid) => !people.includes(jid))

/** Counts after whatever was decided before, also by a clock that was ahead. */
const thisMoment = () => Math.max(serverNow(), usePlaceChoice.getState().at + 1)

/** Before the first time everybody is ticked whom the user doesn't hide from. */
export const isTicked = ({ geoSeenBy, geoDeny }: PlaceChoice, person: string): boolean =>
  geoSeenBy ? geoSeenBy.includes(person) : !geoDeny.includes(person)

const contactsNow = () => rosterPeople(useSession.getState()).map(({ jid }) => bareJid(jid))

/** His contacts of this moment. Later ones wait for a tick: anybody with his password can add some. */
export function tickContacts(): void {
  const { geoSeenBy, geoDeny } = usePlaceChoice.getState()
  if (!geoSeenBy) change({ geoSeenBy: without(contactsNow(), geoDeny) })
}

/** `people`: who sees it from now on, when he was asked. */
export function showPlace(people?: readonly string[]): void {
  if (people) change({ geoSeenBy: people, geoDeny: without(usePlaceChoice.getState().geoDeny, people) })
  else tickContacts()
  change({ geoShare: true, at: thisMoment() })
}

/** On all of his devices. */
export function hidePlace(): void {
  const at = thisMoment()
  change({ geoShare: false, at, hiddenAt: at })
}

/** The user hid himself on another own device. Whoever decided here later to be seen still is. */
export function obeyHiding(at: number): void {
  const choice = usePlaceChoice.getState()
  if (choice.geoShare && at > choice.at) change({ geoShare: false, at })
}

export function hidePlaceFrom(people: readonly string[]): void {
  if (people.length === 0) return
  const { geoSeenBy, geoDeny } = usePlaceChoice.getState()
  change({ geoSeenBy: geoSeenBy && without(geoSeenBy, people), geoDeny: [...without(geoDeny, people), ...people] })
}

/** He is asked again whom this device shows it to, and ticks each of them himself. */
export function untickContacts(): void {
  hidePlaceFrom(contactsNow())
  change({ geoSeenBy: undefined })
}

export function showPlaceTo(person: string): void {
  const { geoSeenBy, geoDeny } = usePlaceChoice.getState()
  change({ geoSeenBy: geoSeenBy && [...without(geoSeenBy, [person]), person], geoDeny: without(geoDeny, [person]) })
}

/** Whoever was a contact once is none again without the user's word. */
export function forgetViewers(isFormer: (person: string) => boolean): void {
  const { geoSeenBy } = usePlaceChoice.getState()
  if (geoSeenBy?.some(isFormer)) change({ geoSeenBy: geoSeenBy.filter((person) => !isFormer(person)) })
}
