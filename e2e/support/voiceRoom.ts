import { randomUUID } from 'node:crypto'
import { expect, type Page } from '@playwright/test'
import type { cabinScreenState } from '../../src/cabinmedia/state/cabinMediaState'
import type { CabinVoiceMixer } from '../../src/cabinmedia/mixer/voiceMixer'
import type { openCabin, robotStream } from '../../src/cabinmedia/ports'
import type { RoomScreenManager } from '../../src/cabinmedia/screen/roomScreenManager'
import type { RoomCallManager } from '../../src/cabinmedia/voice/roomCallManager'
import type { grantRoomAccess } from '../../src/cabins/invites/roomAccess'
import type { cabinSession } from '../../src/cabins/ports'
import type { createMusicRoom } from '../../src/cabins/rooms/createCabinRoom'
import type { createDanceReader } from '../../src/dancer/ear/danceReader'
import type { ModelContext } from '../../src/dancer/testing/analyserModel'
import type { MusicEngine } from '../../src/music/engine'
import type { rememberDecodedTrack } from '../../src/music/player/decodedTracks'
import type { musicPlayer } from '../../src/music/player/musicPlayer'
import type { getRecognitionStatus } from '../../src/music/recognition/recognitionStatus'
import type { useSettings } from '../../src/core/settings/settingsStore'
import type { roomRecipients } from '../../src/xmpp/ports'
import type { joinMuc, leaveMuc } from '../../src/xmpp/rooms/joinRoom'
import { servePageWith } from './callJourney'
import { giveEars } from './hearing'
import { test as journey, type Visitor } from './journey'
import { signInWithKeys } from './signIn'

/** Puts the voice of rooms where a test can reach it. */
const REACHABLE = `
import { jingleIq } from '@/calls/jingle/jingleIq'
import { loadRoomCalls, loadRoomScreens } from '@/cabinmedia/meshDoor'
import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { openCabin, robotStream } from '@/cabinmedia/ports'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { cabinSession } from '@/cabins/ports'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { grantRoomAccess } from '@/cabins/invites/roomAccess'
import { callController as calls } from '@/calls/lifecycle/callController'
import { sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import { createDanceReader } from '@/dancer/ear/danceReader'
import { ModelContext } from '@/dancer/testing/analyserModel'
import { musicNow } from '@/music/clock/musicNow'
import { loadMusicEngine } from '@/music/door'
import { rememberDecodedTrack } from '@/music/player/decodedTracks'
import { musicPlayer } from '@/music/player/musicPlayer'
import { getRecognitionStatus } from '@/music/recognition/recognitionStatus'
import { xml } from '@/xmpp/client/createXmppClient'
import { useSettings } from '@/core/settings/settingsStore'
import { roomRecipients } from '@/xmpp/ports'
import { joinMuc, leaveMuc } from '@/xmpp/rooms/joinRoom'
/** What a program would send that listens without being in the call. */
const eavesdrop = (room, nick) =>
  sendSealedCallIq(jingleIq(room + '/' + nick, { action: 'session-initiate', sid: 'rcodd' }, [
    xml('muji', { xmlns: 'urn:xmpp:jingle:muji:0', room }),
  ]))
Object.assign(window, { calls, eavesdrop, openCabin, cabinScreenState, roomRecipients, joinMuc, leaveMuc })
Object.assign(window, { cabinVoiceMixer, robotStream, useSettings, cabinSession, createMusicRoom, grantRoomAccess })
Object.assign(window, { musicNow, rememberDecodedTrack, musicPlayer, getRecognitionStatus })
Object.assign(window, { createDanceReader, ModelContext })
void loadMusicEngine().then((music) => Object.assign(window, { music }))
void loadRoomCalls().then((voice) => Object.assign(window, { voice }))
void loadRoomScreens().then((screens) => Object.assign(window, { screens }))
`

declare global {
  interface Window {
    voice: RoomCallManager
    screens: RoomScreenManager
    openCabin: typeof openCabin
    cabinVoiceMixer: CabinVoiceMixer
    robotStream: typeof robotStream
    cabinSession: typeof cabinSession
    music: MusicEngine
    musicNow(): number
    rememberDecodedTrack: typeof rememberDecodedTrack
    musicPlayer: typeof musicPlayer
    getRecognitionStatus: typeof getRecognitionStatus
    createDanceReader: typeof createDanceReader
    ModelContext: typeof ModelContext
    createMusicRoom: typeof createMusicRoom
    grantRoomAccess: typeof grantRoomAccess
    useSettings: typeof useSettings
    cabinScreenState: typeof cabinScreenState
    roomRecipients: typeof roomRecipients
    eavesdrop(room: string, nick: string): Promise<unknown>
    joinMuc: typeof joinMuc
    leaveMuc: typeof leaveMuc
  }
}

/** The program, with what tests reach for in its window. */
export const serveVoicePage = () => servePageWith(REACHABLE)

/** People whose pages let a test enter a room and its voice without the cabins' screens. */
export const test = journey.extend<object, { pageAddress: string }>({
  pageAddress: [
    async ({}, provide) => {
      const page = await serveVoicePage()
      await provide(page.address)
      await page.stop()
    },
    { scope: 'worker' },
  ],
})

export { expect } from '@playwright/test'

/** One device of somebody in a room. */
export interface Member {
  page: Page
  person: Visitor
  /** How the room calls him. */
  nick: string
}

export const newCabin = () => `music-${randomUUID()}@groups.kavinta.test`

/** Allows the others, and enters the room, but not its voice yet. */
export async function enterRoom({ page, person, nick }: Member, room: string, others: readonly string[]) {
  await giveEars(page)
  await page.evaluate(
    ([account, where, allowed, name]) => {
      window.roomRecipients.save(account, where, allowed)
      window.openCabin.room.connect(() => where)
      return window.joinMuc(where, { nick: name })
    },
    [person.jid, room, others, nick] as const,
  )
}

/** Makes the room, and leaves it. Whose program comes first is chance, and the first one owns it. */
async function foundRoom(owner: Visitor, room: string): Promise<void> {
  const client = await owner.connects('founder')
  const presence = (type = '') =>
    `<presence xmlns="jabber:client"${type} to="${room}/founder"><x xmlns="http://jabber.org/protocol/muc"/></presence>`
  client.send(presence())
  await client.receives(/code=['"]201/)
  client.send(presence(' type="unavailable"'))
  await client.receives(/<presence[^>]*unavailable/)
  client.close()
}

/** Signs people in, each on a device of his own, and brings them into one room of the first of them. */
export async function gather(
  people: readonly Visitor[],
  room: string,
  beforeSignIn: (page: Page, at: number) => Promise<void> = () => Promise.resolve(),
  nickOf = ({ name }: Visitor) => name,
): Promise<Member[]> {
  const members = await Promise.all(
    people.map(async (person, at): Promise<Member> => {
      const page = await person.opens()
      await beforeSignIn(page, at)
      await signInWithKeys(page, person)
      return { page, person, nick: nickOf(person) }
    }),
  )
  const everyone = people.map(({ jid }) => jid)
  const others = ({ person }: Member) => everyone.filter((jid) => jid !== person.jid)
  await foundRoom(people[0]!, room)
  for (const member of members) await enterRoom(member, room, others(member))
  return members
}

export const speakUp = ({ page, nick }: Member, room: string): Promise<void> =>
  page.evaluate(
    async ([where, name]) => {
      const join = () => window.voice.join(where, { silent: true })
      try {
        await join()
      } catch (error) {
        // The list of cabins may have looked for the room before it was made, and then leaves it.
        if (!String(error).includes('Мы не в группе')) throw error
        await window.joinMuc(where, { nick: name })
        await join()
      }
    },
    [room, nick] as const,
  )

export const fallSilent = ({ page }: Member): Promise<void> => page.evaluate(() => window.voice.leave())

/** How wide a moving picture is that a member gets: another one's camera, or the screen that he watches. */
export const pictureWidth = ({ page }: Member, from: Member | 'screen'): Promise<number> =>
  page.evaluate(
    async (nick) => {
      const { videos, stream } = window.cabinScreenState()
      const video = document.createElement('video')
      video.muted = true
      video.srcObject = (nick === null ? stream : videos[nick]) ?? null
      void video.play().catch(() => {})
      await new Promise((resolve) => setTimeout(resolve, 1000))
      return video.videoWidth
    },
    from === 'screen' ? null : from.nick,
  )

/** Whom a member should hear, and how it stands: "anna active, boris connecting". */
export const links = ({ page }: Member): Promise<string> =>
  page.evaluate(() => (window.voice.snapshot()?.peers ?? []).map(({ nick, state }) => `${nick} ${state}`).join(', '))

/** Whom a member really hears. */
export const heardBy = ({ page }: Member): Promise<string[]> =>
  page.evaluate(async () => {
    const peers = window.voice.snapshot()?.peers ?? []
    const levels = await Promise.all(
      peers.map(async ({ stream }) => (stream.getAudioTracks().length > 0 ? window.loudest(stream) : 0)),
    )
    return peers.filter((_peer, at) => levels[at]! > 0.05).map(({ nick }) => nick)
  })

/** Each member hears each other one, and nobody else is on his list. */
export async function expectAllHear(members: readonly Member[]): Promise<void> {
  const othersOf = (member: Member) => members.filter((other) => other !== member).map(({ nick }) => nick)
  await Promise.all(
    members.map(async (member) => {
      const whole = othersOf(member)
        .toSorted((a, b) => a.localeCompare(b, 'ru'))
        .map((nick) => `${nick} active`)
        .join(', ')
      await expect.poll(() => links(member), { message: `links of ${member.nick}`, timeout: 60_000 }).toBe(whole)
      await expect
        .poll(async () => (await heardBy(member)).toSorted(), { message: `heard by ${member.nick}`, timeout: 45_000 })
        .toEqual(othersOf(member).toSorted())
    }),
  )
}
