import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from '@playwright/test'
import { listen, pageFiles } from '../devshell/pageServer'
import { servePageWith } from '../e2e/support/callJourney'
import { signIn } from '../e2e/support/signIn'
import { portBlocks } from '../space/portBlocks'
import { domain } from '../space/server'
import { account, bookmarkRoom, introduce, makeRoom, peerOf, ROOM, roomAddress } from './cast'
import { type Device, openDevice } from './device'
import { cameTrue, until } from './waiting'
import { createWorld } from './world'

/** For each text in a chat and one in a group: 1500 of them are three weeks with a place every 15 s, and an evening. */
const PLACES = 80
const SONGS = 2
/** So many at once: saving the keys for each alone would take most of the time. */
const TEXTS_AT_ONCE = 10
const PLACES_AT_ONCE = 80

/** A live text is opened within that time. */
const LIVE_FIRST_MS = 5000
/** What isn't there by then never comes. */
const READING_MS = 120_000

/** Puts into a page what its screens do for people, without the time between. */
const REACHABLE = `
import { makeId } from '@/core/ids'
import { sealControl } from '@/crypto/control/sealControl'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { sendChatMessage } from '@/xmpp/sending/sendText'
const SENT = {
  geo: () => xml('geo-pos', { xmlns: 'urn:tremzor:geo:0', session: 'live', lat: '55.75', lon: '37.62' }),
  music: () => xml('music', { xmlns: 'urn:tremzor:music:0' }),
}
window.friend = {
  write: (to, text) => sendChatMessage(to, text, { queue: false }),
  async tell(kind, to) {
    const sealed = await sealControl(kind, to, 'chat', SENT[kind]())
    await getXmpp().send(xml('message', { to, type: 'chat', id: makeId('m') }, ...sealed, xml('no-store', { xmlns: 'urn:xmpp:hints' })))
  },
}
`

declare global {
  interface Window {
    friend: {
      write(to: string, text: string): Promise<unknown>
      /** Seals something that nobody stores, and sends it. */
      tell(kind: 'geo' | 'music', to: string): Promise<void>
    }
  }
}

const boris = `boris@${domain}`

/** Lives on for these texts, without the time between. */
const liveOn = (page: Page, texts: readonly string[]) =>
  page.evaluate(
    async ([texts, chats, told]) => {
      console.info = () => {} // a line for each place would take longer than the place
      await Promise.all(texts.flatMap((text) => chats.map((chat) => window.friend.write(chat, text))))
      for (const [kind, count, atOnce] of told)
        for (let n = 0; n < count * texts.length; n += atOnce)
          await Promise.all(Array.from({ length: atOnce }, () => window.friend.tell(kind, chats[0])))
    },
    [
      texts,
      [boris, roomAddress],
      [
        ['geo', PLACES, PLACES_AT_ONCE],
        ['music', SONGS, SONGS * TEXTS_AT_ONCE],
      ],
    ] as const,
  )

export interface AwayOptions {
  texts: number
  /** The built page of another version, for the one who is away. */
  reader?: string
}

/**
 * Boris leaves with two devices, and Anna lives on. When he is back, he must be able to read everything; on the second
 * device one of her texts is there before the archive.
 */
export async function run({ texts, reader }: AwayOptions): Promise<void> {
  const started = Date.now()
  const say = (line: string) => console.log(`${((Date.now() - started) / 1000).toFixed(1).padStart(6)} s  ${line}`)
  const annasPage = await servePageWith(REACHABLE)
  const otherPage = reader === undefined ? undefined : await listen(pageFiles(reader), portBlocks())
  const world = await createWorld('away')
  /** The second device's questions to the archive, while they are kept on the way. */
  let held: (() => void)[] | undefined

  const open = async (name: string, address?: string) => {
    const profileOf = async () => {
      const profile = await world.newProfile('web')
      await profile.context.routeWebSocket(/xmpp-websocket/, (line) => {
        const server = line.connectToServer()
        line.onMessage((text) => {
          const send = () => server.send(text)
          if (held && name === 'boris2' && String(text).includes('urn:xmpp:mam:2')) held.push(send)
          else send()
        })
      })
      return { ...profile, address: address ?? profile.address }
    }
    const device = await openDevice({ ...world, newProfile: profileOf }, name, 'web')
    await device.undisturbed((page) => signIn(page, account(device.person)))
    await until(`${name} had keys`, () => device.id() !== undefined)
    return device
  }

  try {
    await world.space.addPeople(['anna', 'boris'].map(account))
    await makeRoom(world, 'anna', ['boris'])
    for (const name of ['anna', 'boris']) await bookmarkRoom(world, name)
    const anna = await open('anna', annasPage.address)
    const borisPage = otherPage && `http://localhost:${otherPage.port}/`
    const readers = [await open('boris', borisPage), await open('boris2', borisPage)]
    const all = [anna, ...readers]
    await introduce(all, all)
    for (const device of all)
      for (const chat of [peerOf(device), ROOM]) await device.write(chat, `hello from ${device.name}`)
    say('everybody knows everybody')

    const written = Array.from({ length: texts }, (_, n) => `text ${n}`)
    const addresses = await Promise.all(readers.map((device) => leave(device)))
    await world.space.control('kick', boris)
    for (let n = 0; n < texts; n += TEXTS_AT_ONCE) {
      await anna.undisturbed((page) => liveOn(page, written.slice(n, n + TEXTS_AT_ONCE)))
      if (n % 100 === 0) say(`${n + TEXTS_AT_ONCE} texts are written`)
    }

    let lost = 0
    for (const [place, device] of readers.entries()) {
      if (place === 1) held = []
      await device.undisturbed((page) => page.goto(addresses[place]!))
      if (held) {
        await until('he asked for the archive', () => held!.length > 0)
        for (const chat of [boris, roomAddress])
          await anna.undisturbed((page) => page.evaluate((to) => window.friend.write(to, 'you are back!'), chat))
        await pause(LIVE_FIRST_MS)
        const waiting = held
        held = undefined
        for (const send of waiting) send()
      }
      for (const chat of ['anna', ROOM]) {
        let missing = written
        const isAllThere = async () => {
          const shown = new Set((await device.read(chat)).map(({ text }) => text))
          missing = written.filter((text) => !shown.has(text))
          return missing.length === 0
        }
        await cameTrue(isAllThere, READING_MS)
        say(`${device.name} reads ${texts - missing.length} of ${texts} in ${chat}`)
        if (missing.length > 0) console.log(`missing: ${missing.slice(0, 20).join(', ')}…`)
        lost += missing.length
      }
    }
    process.exitCode = lost > 0 ? 1 : 0
  } finally {
    await world.end()
    await otherPage?.stop()
    await annasPage.stop()
  }
}

/** Answers where the page was. */
const leave = (device: Device) =>
  device.undisturbed(async (page) => {
    const address = page.url()
    await page.goto('about:blank')
    return address
  })
