import { expect, type Page } from '@playwright/test'
import type { MusicRoomSnapshot } from '../../src/cabins/musicRoomSnapshot'
import { giveEars } from './hearing'
import type { Someone } from './journey'
import { signInWithKeys } from './signIn'
import type { Member } from './voiceRoom'

/** Signs people in who have allowed each other in the new cabin of the first of them. Nobody has opened it yet. */
export async function gatherInCabin(
  people: readonly Someone[],
  beforeSignIn: (page: Page, at: number) => Promise<void> = () => Promise.resolve(),
): Promise<{ room: string; members: Member[] }> {
  const members = await Promise.all(
    people.map(async (person, at): Promise<Member> => {
      const page = await person.opens()
      await beforeSignIn(page, at)
      await signInWithKeys(page, person)
      await giveEars(page)
      return { page, person, nick: person.name }
    }),
  )
  const everyone = people.map(({ jid }) => jid)
  const room = await members[0]!.page.evaluate(async (guests) => {
    const made = await window.createMusicRoom('Гостиная')
    for (const guest of guests) await window.grantRoomAccess(made, guest)
    return made
  }, everyone.slice(1))
  for (const { page, person } of members)
    await page.evaluate(([account, where, all]) => window.roomRecipients.save(account, where, all), [
      person.jid,
      room,
      everyone.filter((jid) => jid !== person.jid),
    ] as const)
  return { room, members }
}

export const openCabin = ({ page }: Member, room: string): Promise<void> =>
  page.evaluate((where) => window.cabinSession.open(where), room)

export const cabinOf = ({ page }: Member): Promise<MusicRoomSnapshot> =>
  page.evaluate(() => {
    const { nowPlaying, ...plain } = window.cabinSession.snapshot() // a decoded song stays where it is
    return { ...plain, nowPlaying: nowPlaying && { track: nowPlaying.track, error: nowPlaying.error } }
  })

export const expectCabin = (member: Member, shown: Partial<MusicRoomSnapshot>, timeout = 30_000): Promise<void> =>
  expect.poll(() => cabinOf(member), { message: `the cabin of ${member.nick}`, timeout }).toMatchObject(shown)
