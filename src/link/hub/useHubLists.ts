import { useEffect, useMemo, useReducer, useSyncExternalStore } from 'react'
import { useNames } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { showToast } from '@/core/notify/toast'
import { rosterPeople } from '@/core/session/contactList'
import type { NamedContact } from '@/core/session/filterContacts'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { getLinkCards, linkBookVersion, subscribeLinkBook } from '@/link/book/deviceBook'
import { getRecentLinks, recentLinksVersion, subscribeRecentLinks } from '@/link/book/recentLinks'
import { padDeviceNumber } from '@/link/device/deviceNumber'
import { linkedComputers, sortPeople, tellApart, type TrustedContact, windowsNumbers } from '@/link/hub/hubLists'
import { isPairAwaited } from '@/link/pairing/awaitedPairs'
import { getLinkPair, onLinkPairChange } from '@/link/pairing/pairCache'
import { loadLinkPairs } from '@/link/pairing/pairStore'
import { announceLinkCard } from '@/link/session/announceCard'
import { isDeniedContact } from '@/link/session/deniedContacts'

const MAX_RECENT = 4

/** The same text until the people change: their presences and texts, which come all the time, don't. */
const usePeopleText = (owner: string) =>
  useNames(() => {
    const { displayName } = useChatPrefs.getState()
    const people = rosterPeople(useSession.getState()).filter((one) => one.jid !== owner)
    return JSON.stringify(people.map((one) => ({ jid: one.jid, name: displayName(one) })))
  })

/** As it is stored now; `_revision` moves when that changes. */
function deriveLists(
  owner: string,
  myNumber: string | null,
  people: readonly NamedContact[],
  denied: readonly string[],
  _revision: string,
) {
  const numbers = new Map(
    people.flatMap(({ jid }) => {
      const pair = myNumber ? getLinkPair(owner, jid, myNumber) : null
      return pair ? [[jid, padDeviceNumber(pair.id)] as const] : []
    }),
  )
  // Only the linked device of a person is believed.
  const cards = getLinkCards(owner).filter(({ jid, id }) => numbers.get(jid) === id)
  const isDenied = (jid: string) => isDeniedContact(jid, denied)
  const pairNumberOf = (jid: string) => numbers.get(jid)
  const isAwaited = (jid: string) => myNumber !== null && isPairAwaited(getLinkPair(owner, jid, myNumber))
  const computers = linkedComputers({ people, pairNumberOf, isAwaited, cards, recent: getRecentLinks(owner), isDenied })
  const trusted: TrustedContact[] = people
    .filter(({ jid }) => numbers.has(jid))
    .map(({ jid, name }) => ({
      jid,
      name,
      blocked: isDenied(jid),
      computers: windowsNumbers(cards, jid),
    }))
  return {
    people,
    pairNumberOf,
    isAwaited,
    cards,
    isDenied,
    computers,
    recent: computers.filter(({ lastAt }) => lastAt > 0).slice(0, MAX_RECENT),
    trusted,
  }
}

export type HubLists = ReturnType<typeof deriveLists>

/** Who can be helped from here, and how. */
export function useHubLists(owner: string, myNumber: string | null) {
  const peopleText = usePeopleText(owner)
  const activeJid = useSession((session) => session.activeJid)
  const denied = useSettings((settings) => settings.linkDeny)
  const book = useSyncExternalStore(subscribeLinkBook, linkBookVersion)
  const links = useSyncExternalStore(subscribeRecentLinks, recentLinksVersion)
  const [pairs, notePairs] = useReducer((count: number) => count + 1, 0)

  useEffect(() => {
    if (!myNumber) return undefined
    const stop = onLinkPairChange(notePairs)
    const ask = () => {
      notePairs()
      void announceLinkCard(false) // the others answer with theirs, which may be too old by now
    }
    loadLinkPairs(owner, myNumber).then(ask, () => showToast('Не удалось прочитать список связанных устройств Линка.'))
    return stop
  }, [owner, myNumber])

  const people = useMemo(
    () => tellApart(sortPeople(JSON.parse(peopleText) as NamedContact[], activeJid)),
    [peopleText, activeJid],
  )
  const revision = [book, links, pairs].join()
  return useMemo(
    () => deriveLists(owner, myNumber, people, denied, revision),
    [owner, myNumber, people, denied, revision],
  )
}
