import { russianOrder } from '@/core/russianOrder'

/** Somebody who could host the music. */
export interface HostSeat {
  nick: string
  /** In the desktop shell, whose pages live longest. */
  exe: boolean
  inVoice: boolean
}

/** Everybody must come to the same order, also for names that read the same. */
const byNick = (a: string, b: string) => russianOrder.compare(a, b) || (a < b ? -1 : 1)

export function musicHostCandidates(
  voiceNicks: readonly string[],
  me: { nick: string; inVoice: boolean; exe: boolean },
  isDesktop: (nick: string) => boolean,
): HostSeat[] {
  const nicks = new Set([...voiceNicks, me.inVoice ? me.nick : ''].filter(Boolean))
  return [...nicks].map((nick) =>
    nick === me.nick ? { nick, exe: me.exe, inVoice: me.inVoice } : { nick, exe: isDesktop(nick), inVoice: true },
  )
}

/** Who hosts next: whoever sits at a desktop, then who is in voice, then by nick. */
export const musicHeirs = (seats: readonly HostSeat[], excluded: readonly string[] = []): string[] =>
  seats
    .filter(({ nick }) => nick && !excluded.includes(nick))
    .toSorted(
      (a, b) => Number(b.exe) - Number(a.exe) || Number(b.inVoice) - Number(a.inVoice) || byNick(a.nick, b.nick),
    )
    .map(({ nick }) => nick)

export const pickMusicHost = (seats: readonly HostSeat[], excluded?: readonly string[]): string | null =>
  musicHeirs(seats, excluded)[0] ?? null

/** How long a host who isn't in voice counts as present after its last state. */
const MUSIC_HOST_PRESENT_MS = 45_000

export function isMusicHostPresent(host: string, me: string, voiceNicks: readonly string[], ageMs: number): boolean {
  if (!host) return false
  return host === me || voiceNicks.includes(host) || (ageMs >= 0 && ageMs < MUSIC_HOST_PRESENT_MS)
}
