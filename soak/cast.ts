import { connectRaw } from '../e2e/support/rawClient'
import { signIn } from '../e2e/support/signIn'
import { vouchForContact, vouchForOwnDevices } from '../e2e/support/trust'
import { domain } from '../space/server'
import { type Device, openDevice } from './device'
import { type OtherProgram, startOtherProgram } from './otherProgram'
import { until } from './waiting'
import type { Shell, World } from './world'

export const ROOM = 'club'
export const roomAddress = `${ROOM}@groups.${domain}`
export const account = (name: string) => ({ name, password: 'secret' })

/** Anna and Boris write to each other, and share a room with Carol. */
export const peerOf = ({ person }: Device): string => (person === 'anna' ? 'boris' : 'anna')

export interface Cast {
  /** Those that take part; a new one joins them once the others have confirmed it. */
  devices: Device[]
  carol: OtherProgram
  /** Signs the person in on a further device. */
  signInAnew(person: string): Promise<Device>
  /** All compare fingerprints with it, and from then on it must hold every text. */
  admit(device: Device): Promise<void>
}

const field = (name: string, value: string) => `<field var="${name}"><value>${value}</value></field>`

/** A room for these people only, which their programs enter by themselves. */
export async function makeRoom(world: World, owner: string, members: readonly string[]): Promise<void> {
  const raw = await connectRaw(world.space, account(owner))
  raw.send(
    `<presence xmlns="jabber:client" to="${roomAddress}/${owner}"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  const form = [
    field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
    field('muc#roomconfig_membersonly', '1'),
    field('muc#roomconfig_whois', 'anyone'),
  ].join('')
  await raw.iq(
    'set',
    `<query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="submit">${form}</x></query>`,
    roomAddress,
  )
  for (const name of members) {
    const item = `<item jid="${name}@${domain}" affiliation="member"/>`
    await raw.iq('set', `<query xmlns="http://jabber.org/protocol/muc#admin">${item}</query>`, roomAddress)
  }
  raw.close()
}

export async function bookmarkRoom(world: World, name: string): Promise<void> {
  const raw = await connectRaw(world.space, account(name))
  const conference = `<conference xmlns="urn:xmpp:bookmarks:1" name="${ROOM}" autojoin="true"><nick>${name}</nick></conference>`
  await raw.iq(
    'set',
    `<pubsub xmlns="http://jabber.org/protocol/pubsub"><publish node="urn:xmpp:bookmarks:1"><item id="${roomAddress}">${conference}</item></publish></pubsub>`,
  )
  raw.close()
}

/** Each of them gives its word on the devices that it hasn't met. */
export const introduce = (all: readonly Device[], fresh: readonly Device[]) =>
  Promise.all(
    all.map(async (device) => {
      const unmet = (fresh.includes(device) ? all : fresh).filter((other) => other !== device)
      const idsOf = (devices: Device[]) => devices.map((other) => other.id()!)
      const own = idsOf(unmet.filter(({ person }) => person === device.person))
      const others = idsOf(unmet.filter(({ person }) => person !== device.person))
      await device.compareFingerprints(peerOf(device), async (page) => {
        if (others.length > 0) await vouchForContact(page, others)
        if (own.length > 0) await vouchForOwnDevices(page, own)
      })
    }),
  )

/** @param shells what the devices are, one after the other and over again */
export async function gather(world: World, shells: readonly Shell[]): Promise<Cast> {
  await world.space.addPeople(['anna', 'boris', 'carol'].map(account))
  await makeRoom(world, 'anna', ['boris', 'carol'])
  for (const name of ['anna', 'boris']) await bookmarkRoom(world, name)

  const people: string[] = []
  const signInAnew = async (person: string) => {
    const shell = shells[people.length % shells.length]!
    people.push(person)
    const count = people.filter((each) => each === person).length
    const device = await openDevice(world, count > 1 ? `${person}${count}` : person, shell)
    await device.undisturbed((page) => signIn(page, account(person)))
    await until(`${device.name} had keys`, () => device.id() !== undefined)
    return device
  }

  const [anna, boris, carol] = await Promise.all([
    signInAnew('anna'),
    signInAnew('boris'),
    startOtherProgram(world, account('carol'), roomAddress, ['anna', 'boris']),
  ])
  const devices = [anna, boris, await signInAnew('anna')]
  await introduce(devices, devices)
  await carol.enter()
  await carol.learn(devices)

  return {
    devices,
    carol,
    signInAnew,
    async admit(device) {
      const all = [...devices, device]
      await Promise.all([introduce(all, [device]), carol.learn(all)])
      device.since = Date.now()
      devices.push(device)
    },
  }
}
