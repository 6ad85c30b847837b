import { expect, type Page } from '@playwright/test'
import type { MusicRoomSnapshot } from '../../src/cabins/musicRoomSnapshot'
import { giveEars } from './hearing'
import type { Visitor } from './journey'
import { signInWithKeys } from './signIn'
import type { NoiseSong } from './songEar'
import type { Member } from './voiceRoom'

/** Signs people in who have allowed each other in the new cabin of the first of them. Nobody has opened it yet. */
export async function gatherInCabin(
  people: readonly Visitor[],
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
  return { room: await makeCabin(members), members }
}

type Guest = Pick<Member, 'page'> & { person: { jid: string } }

/** A cabin of the first one, into which all may come. */
export async function makeCabin(members: readonly Guest[], name = 'Гостиная'): Promise<string> {
  const everyone = members.map(({ person }) => person.jid)
  const room = await members[0]!.page.evaluate(
    async ([called, ...guests]) => {
      const made = await window.createMusicRoom(called)
      for (const guest of guests) await window.grantRoomAccess(made, guest)
      return made
    },
    [name, ...everyone.slice(1)] as const,
  )
  for (const { page, person } of members)
    await page.evaluate(([account, where, all]) => window.roomRecipients.save(account, where, all), [
      person.jid,
      room,
      everyone.filter((jid) => jid !== person.jid),
    ] as const)
  return room
}

/** The first one gives somebody else access, and all of them allow him to read. */
export async function letIn(members: readonly Guest[], room: string, { jid }: Pick<Visitor, 'jid'>): Promise<void> {
  await members[0]!.page.evaluate(([where, guest]) => window.grantRoomAccess(where, guest), [room, jid] as const)
  for (const { page, person } of members)
    await page.evaluate(
      ([account, where, guest]) => {
        const { roomRecipients } = window
        roomRecipients.save(account, where, [...roomRecipients.load(account, where), guest])
      },
      [person.jid, room, jid] as const,
    )
}

export const openCabin = ({ page }: Pick<Member, 'page'>, room: string): Promise<void> =>
  page.evaluate((where) => window.cabinSession.open(where), room)

/** The screen of the cabin that the user is in. */
export const showCabin = ({ page }: Pick<Member, 'page'>): Promise<void> =>
  page
    .getByRole('button', { name: /^Открыть каюту/ })
    .first()
    .click()

export const cabinOf = ({ page }: Member): Promise<MusicRoomSnapshot> =>
  page.evaluate(() => {
    const { nowPlaying, ...plain } = window.cabinSession.snapshot() // a decoded song stays where it is
    return { ...plain, nowPlaying: nowPlaying && { track: nowPlaying.track, error: nowPlaying.error } }
  })

export const expectCabin = (member: Member, shown: Partial<MusicRoomSnapshot>, timeout = 30_000): Promise<void> =>
  expect.poll(() => cabinOf(member), { message: `the cabin of ${member.nick}`, timeout }).toMatchObject(shown)

/** Adds it as from the device's files. Settles when it is in the queue, or has failed. */
export const addSong = (
  { page }: Pick<Member, 'page'>,
  { name, buffer }: Pick<NoiseSong, 'name' | 'buffer'>,
): Promise<void> =>
  page.evaluate(
    ([called, file]) => {
      const bytes = Uint8Array.from(atob(file), (character) => character.charCodeAt(0))
      return window.music.addFiles([new File([bytes], called)])
    },
    [name, buffer.toString('base64')] as const,
  )
