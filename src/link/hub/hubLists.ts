import { bareJid, sameBareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import type { NamedContact } from '@/core/session/filterContacts'
import type { LinkCard } from '@/link/book/deviceBook'
import type { RecentLink } from '@/link/book/recentLinks'

/** Somebody whose device is linked with this one. */
export interface LinkedComputer {
  jid: string
  name: string
  /** The number of the linked device. */
  id: string
  /** He may ask for sessions here. */
  allowed: boolean
  /** His computer can be entered by its password. */
  pinAccess: boolean
  /** When this account last connected to it; 0 for never. */
  lastAt: number
}

export interface TrustedContact extends NamedContact {
  /** Shut out of this account's devices. */
  blocked: boolean
  /** The numbers of his Windows computers. */
  computers: string[]
}

/** One of the people in the list. */
export interface LinkPersonRow extends NamedContact {
  allowed: boolean
  picked: boolean
  /** His computer's password is being asked for. */
  asking: boolean
  /** That password is saved here. */
  saved: boolean
  paired: boolean
  hint: string
  deviceInfo?: string
  /** Only when there are several. */
  computers?: string[]
  pinAccess: boolean
}

/** People of one name get their address behind it: nobody may be let in, or shut out, in another one's place. */
export function tellApart(people: readonly NamedContact[]): NamedContact[] {
  const names = people.map((person) => person.name.trim().toLowerCase())
  return people.map((person, at) =>
    names.indexOf(names[at]!) === names.lastIndexOf(names[at]!)
      ? person
      : { ...person, name: `${person.name} (${person.jid})` },
  )
}

/** The one whose chat is open comes first. */
export const sortPeople = (people: readonly NamedContact[], activeJid: string | null): NamedContact[] =>
  people.toSorted(
    (a, b) =>
      Number(sameBareJid(b.jid, activeJid)) - Number(sameBareJid(a.jid, activeJid)) ||
      russianOrder.compare(a.name, b.name),
  )

/** Of several devices a person is helped at his computer. */
export const preferredLinkCard = (cards: readonly LinkCard[], jid: string): LinkCard | undefined => {
  const own = cards.filter((card) => card.jid === bareJid(jid))
  return own.find(({ kind }) => kind === 'windows') ?? own[0]
}

export const windowsNumbers = (cards: readonly LinkCard[], jid: string): string[] =>
  cards.filter((card) => card.jid === bareJid(jid) && card.kind === 'windows').map(({ id }) => id)

export const opensByPassword = (card: LinkCard | undefined): boolean => card?.kind === 'windows' && card.open

interface ComputersOf {
  people: readonly NamedContact[]
  pairNumberOf: (jid: string) => string | undefined
  /** He hasn't taken the code yet that links his device. */
  isAwaited: (jid: string) => boolean
  cards: readonly LinkCard[]
  recent: readonly RecentLink[]
  isDenied: (jid: string) => boolean
}

/** The computer used last comes first. */
export function linkedComputers({
  people,
  pairNumberOf,
  isAwaited,
  cards,
  recent,
  isDenied,
}: ComputersOf): LinkedComputer[] {
  return people
    .flatMap((person) => {
      const id = pairNumberOf(person.jid)
      if (!id || isAwaited(person.jid)) return []
      const last = recent.find((link) => link.jid === bareJid(person.jid) && link.id === id)
      return {
        jid: person.jid,
        name: person.name,
        id,
        allowed: !isDenied(person.jid),
        pinAccess: opensByPassword(preferredLinkCard(cards, person.jid)),
        lastAt: last?.at ?? 0,
      }
    })
    .toSorted((a, b) => b.lastAt - a.lastAt || russianOrder.compare(a.name, b.name))
}

/** What a press on "По паролю" leads to, with the password that is known. */
export function planPasswordConnect(card: LinkCard | undefined, pin: string): 'start' | 'ask' | 'nophone' | 'nocard' {
  if (!card) return 'nocard'
  if (card.kind !== 'windows') return 'nophone'
  return pin ? 'start' : 'ask'
}
