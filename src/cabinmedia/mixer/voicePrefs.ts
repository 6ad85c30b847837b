import { clampVoiceGain } from '@/cabinmedia/mixer/voiceVolume'
import { bareJid, isCabinRoom } from '@/core/jid'
import { ofNick } from '@/core/ofNick'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import type { CabinPerson } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'

type People = Readonly<Record<string, CabinPerson>>
type Room = Pick<Contact, 'mucOccupantJids' | 'mucMembers'>

const VOICE_PREFS_SAVE_MS = 300

/** Bare; empty when the room hides him. */
export const realJid = ({ mucOccupantJids, mucMembers }: Room, nick: string): string =>
  bareJid(ofNick(mucOccupantJids, nick) ?? mucMembers?.find((member) => member.nick === nick)?.jid)

/** The person behind a nick, so that a volume follows him into every cabin; his nick where the room hides him. */
export const voicePrefKey = (nick: string, room?: Room): string => (room && realJid(room, nick)) || `nick:${nick}`

const isAccountVoiceKey = (key: string): boolean => !key.startsWith('nick:')

/** Only who sounds different from the others keeps an entry. */
export function withVoicePref(
  people: People,
  key: string,
  { volume, muted }: CabinPerson,
): Record<string, CabinPerson> {
  const others = Object.entries(people).filter(([known]) => known !== key)
  const kept = { volume: clampVoiceGain(volume), muted }
  return Object.fromEntries(kept.volume !== 1 || muted ? [...others, [key, kept]] : others)
}

function keyNow(nick: string): string {
  const cabins = useSession.getState().contacts.filter(({ jid, mucJoined }) => mucJoined && isCabinRoom(jid))
  return voicePrefKey(nick, cabins.find((cabin) => realJid(cabin, nick)) ?? cabins[0])
}

/** How the user wants to hear each person: for this visit by nick, and for good by account. */
export function voicePrefs() {
  const visit = new Map<string, CabinPerson>()
  const unsaved = new Map<string, CabinPerson>()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Who is behind a nick, from when the room last told: offline it names nobody. */
  const known = new Map<string, string>()
  function keyInCabins(nick: string): string {
    const key = keyNow(nick)
    if (isAccountVoiceKey(key)) known.set(nick, key)
    return known.get(nick) ?? key
  }

  function get(nick: string): CabinPerson {
    const key = keyInCabins(nick)
    const saved = () =>
      isAccountVoiceKey(key) ? (unsaved.get(key) ?? ofNick(useSettings.getState().cabinPeople, key)) : undefined
    const { volume = 1, muted } = visit.get(nick) ?? saved() ?? {}
    return { volume: clampVoiceGain(volume), muted: muted === true }
  }

  function save(): void {
    clearTimeout(timer)
    timer = undefined
    if (unsaved.size === 0) return
    let people: Record<string, CabinPerson> = useSettings.getState().cabinPeople
    for (const [key, person] of unsaved) people = withVoicePref(people, key, person)
    unsaved.clear()
    useSettings.getState().patch({ cabinPeople: people })
  }

  return {
    get,
    set(nick: string, change: Partial<CabinPerson>): void {
      const { volume, muted } = { ...get(nick), ...change }
      const person = { volume: clampVoiceGain(volume), muted }
      visit.set(nick, person)
      const key = keyInCabins(nick)
      if (!isAccountVoiceKey(key)) return
      unsaved.set(key, person)
      timer ??= setTimeout(save, VOICE_PREFS_SAVE_MS)
    },
    save,
    endVisit() {
      visit.clear()
      known.clear()
    },
  }
}
