/*
 * Checks encrypted texts between our client and Profanity, on the server whose port is in
 * SPACE_PORT. One Profanity, signed in as Carol, serves both tests, while signIn gives each a
 * fresh device with an account of its own. Each side must read what the other has sealed, first in
 * a chat, then in a room.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { openTestDevice, prepareTestDevices, type TestDevice } from '@/crypto/testing/device'
import { xml } from '@/xmpp/client/createXmppClient'
import { makePeople, type Person } from '@/xmpp/testing/people'
import { type Profanity, startProfanity } from './profanity.ts'

prepareTestDevices()

let carol: Person
let others: Person[]
let there: Profanity
const home = mkdtempSync(join(tmpdir(), 'profanity-'))

beforeAll(async () => {
  ;[carol, ...others] = (await makePeople('carol', 'anna', 'anna')) as [Person, ...Person[]]
  there = await startProfanity(carol, Number(process.env.SPACE_PORT), home)
}, 30_000)
afterAll(async () => {
  await there.stop()
  rmSync(home, { recursive: true, force: true })
})

async function signIn(): Promise<TestDevice> {
  // Each call uses up one of the two annas, so a third test would need another name in makePeople.
  const here = await openTestDevice(others.pop()!)
  await here.start()
  return here
}

/**
 * Searches from the first message on, so it fits one awaited text per device. Encrypted elements
 * without a payload are passed over, since they carry keys but no text.
 */
const nextEncrypted = ({ messages }: TestDevice, type: string) =>
  vi.waitUntil(
    () => messages.find((message) => message.attrs.type === type && message.getChild('encrypted')?.getChild('payload')),
    15_000,
  )

test('a program by other people reads our texts, and we read theirs', async () => {
  const here = await signIn()
  const preKeys = async (text: string) => {
    const elements = await here.seals(carol.jid, text)
    const keys = elements[0]!.getChild('header')!.getChildren('key')
    return keys.filter((key) => key.attrs.prekey === 'true').length
  }
  // One key is for Carol's device and one for our own. Both stay pre-key messages until an answer
  // arrives; after Carol's, the count below falls from 2 to 1.
  expect(await preKeys('Привет')).toBe(2)
  await here.sends(carol.jid, 'Привет')
  await there.reads(/Привет/)

  there.types(`/msg ${here.omemo.account} hello there`)
  expect(await here.reads(await nextEncrypted(here, 'chat'))).toBe('hello there')
  expect(await preKeys('Как дела?')).toBe(1) // our own device never answers itself
})

test('so it is in a members-only room', async () => {
  const here = await signIn()
  const { account } = here.omemo
  const room = `club-${Date.now()}@groups.kavinta.test`
  const ask = (xmlns: string, ...content: ReturnType<typeof xml>[]) =>
    here.client.iqCaller.request(xml('iq', { type: 'set', to: room }, xml('query', { xmlns }, ...content)))
  const option = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  // Entering a room that does not exist yet creates it and makes us its owner, which the two
  // requests below need.
  await here.client.send(xml('presence', { to: `${room}/anna` }, xml('x', { xmlns: NS.MUC })))
  await ask(
    NS.MUC_OWNER,
    xml(
      'x',
      { xmlns: NS.DATA_FORMS, type: 'submit' },
      option('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
      option('muc#roomconfig_whois', 'anyone'),
      option('muc#roomconfig_membersonly', '1'),
    ),
  )
  // Has to precede /join, as a members-only room turns strangers away.
  await ask(NS.MUC_ADMIN, xml('item', { jid: carol.jid, affiliation: 'member' }))
  there.types(`/join ${room}`)
  await vi.waitUntil(() => here.presences.some(({ attrs }) => attrs.from === `${room}/${carol.name}`), 15_000)
  here.useSession.getState().setMucOccupant(room, carol.name, true, carol.jid)
  here.saveRoomRecipients(account, room, [carol.jid])

  const elements = await here.seals(room, 'Всем привет', { members: [carol.jid] })
  await here.client.send(xml('message', { to: room, type: 'groupchat', id: 'g1' }, ...elements))
  await there.reads(/Всем привет/)
  there.types('/omemo start')
  there.types('hello everybody')
  const answer = await vi.waitUntil(
    () => here.messages.find(({ attrs }) => attrs.from === `${room}/${carol.name}`),
    15_000,
  )
  expect(await here.reads(answer)).toBe('hello everybody')
})
