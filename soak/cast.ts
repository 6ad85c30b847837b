import type { Page } from '@playwright/test'
import { confirmDevices } from '../e2e/support/devices'
import { connectRaw } from '../e2e/support/rawClient'
import { signIn } from '../e2e/support/signIn'
import { domain } from '../space/server'
import { type Device, openDevice } from './device'
import type { Written } from './ledger'
import type { World } from './world'

/** The one room. */
const ROOM = 'клуб'
const roomAddress = `${ROOM}@groups.${domain}`

export interface Cast {
  devices: Device[]
  /** What everybody wrote so far, in order. */
  written: Written[]
  /** The names under which a device shows its chats. */
  chatsOf(device: Device): string[]
  /** What was written into the chat that the device shows under that name. */
  textsIn(device: Device, chat: string): Written[]
  write(device: Device, chat: string, text: string): Promise<void>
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
  const people = ['anna', 'boris'].map((name) => ({ name, password: 'secret' }))
  await world.space.addPeople(people)
  const devices = await Promise.all(
    people.map(async (person) => {
      const device = await openDevice(person.name, await world.newProfile(), world.address)
      await signIn(device.page(), person)
      return device
    }),
  )
  const [anna, boris] = devices as [Device, Device]
  const peerOf = (device: Device) => (device.person === anna.person ? boris.person : anna.person)
  const cast: Cast = {
    devices,
    written: [],
    chatsOf: (device) => (withRoom ? [peerOf(device), ROOM] : [peerOf(device)]),
    textsIn: (_device, chat) => cast.written.filter((text) => text.inRoom === (chat === ROOM)),
    async write(device, chat, text) {
      await device.write(chat, text)
      cast.written.push({ writer: device.name, text, at: Date.now(), inRoom: chat === ROOM })
    },
  }
  for (const device of devices) {
    await cast.write(device, peerOf(device), `${device.name} 0`)
    await confirmDevices(device.page())
  }
  if (withRoom) {
    await openRoom(anna.page())
    await closeRoom(world, anna.person, [boris.person])
    await openRoom(boris.page())
  }
  return cast
}
