import type { Page } from '@playwright/test'
import { connectRaw } from '../e2e/support/rawClient'
import { signIn } from '../e2e/support/signIn'
import { domain } from '../space/server'
import { type Device, openDevice } from './device'
import type { Written } from './ledger'
import { vouchForContact, vouchForOwnDevices } from './trust'
import type { World } from './world'

/** The one room. */
const ROOM = 'клуб'
const roomAddress = `${ROOM}@groups.${domain}`
const people = ['anna', 'boris'].map((name) => ({ name, password: 'secret' }))
const peerOf = ({ person }: Device) => people.find(({ name }) => name !== person)!.name

/** Who writes, and what was written so far, in order. */
export interface Cast {
  devices: Device[]
  written: Written[]
  /** The names under which a device shows its chats: the other person, and the room if there is one. */
  chatsOf(device: Device): string[]
  write(device: Device, chat: string, text: string): Promise<void>
  /** Signs a person in on a further device. It takes part once the others have confirmed it. */
  addDevice(person: string): Promise<Device>
}

async function openRoom(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(ROOM)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await page.getByRole('region', { name: ROOM }).waitFor()
}

const field = (name: string, value: string) => `<field var="${name}"><value>${value}</value></field>`

/** From now on the room is for these people only. */
async function closeRoom(world: World, owner: string, members: readonly string[]): Promise<void> {
  const raw = await connectRaw(world.space, { name: owner, password: 'secret' })
  const form = [
    field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
    field('muc#roomconfig_membersonly', '1'),
    field('muc#roomconfig_whois', 'anyone'),
  ].join('')
  const items = members.map((name) => `<item jid="${name}@${domain}" affiliation="member"/>`).join('')
  await raw.iq(
    'set',
    `<query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="submit">${form}</x></query>`,
    roomAddress,
  )
  await raw.iq('set', `<query xmlns="http://jabber.org/protocol/muc#admin">${items}</query>`, roomAddress)
  raw.close()
}

/** Two people who know each other's devices, and share a room when asked to. */
export async function gather(world: World, { withRoom }: { withRoom: boolean }): Promise<Cast> {
  await world.space.addPeople(people)
  const signInOn = async (name: string) => {
    const device = await openDevice(name, await world.newProfile(), world.address)
    const ready = device.page().waitForEvent('console', (line) => line.text().includes('MARKER|OMEMO_READY'))
    await signIn(
      device.page(),
      people.find((person) => person.name === device.person)!,
    )
    await ready
    return device
  }
  const devices = await Promise.all(people.map(({ name }) => signInOn(name)))
  const knowEachOther = (all: readonly Device[]) =>
    Promise.all(
      all.map(async (device) => {
        const siblings = all.some((other) => other !== device && other.person === device.person)
        await device.inChat(peerOf(device), async (page) => {
          await vouchForContact(page)
          if (siblings) await vouchForOwnDevices(page)
        })
      }),
    )
  await knowEachOther(devices)
  if (withRoom) {
    const [anna, boris] = devices as [Device, Device]
    await openRoom(anna.page())
    await closeRoom(world, anna.person, [boris.person])
    await openRoom(boris.page())
  }
  const written: Written[] = []
  return {
    devices,
    written,
    chatsOf: (device) => (withRoom ? [peerOf(device), ROOM] : [peerOf(device)]),
    async write(device, chat, text) {
      await device.write(chat, text)
      written.push({ writer: device.name, text, at: Date.now(), inRoom: chat === ROOM })
    },
    async addDevice(person) {
      const count = devices.filter((device) => device.person === person).length
      const device = await signInOn(`${person}${count + 1}`)
      await knowEachOther([...devices, device])
      device.since = Date.now()
      devices.push(device)
      return device
    },
  }
}
