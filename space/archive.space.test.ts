/*
 * Both tests talk to a real server through raw clients: they send stanzas as text, wait for an
 * answer that proves a step is done, and compare what archived reads back. The first puts old
 * files into the folder before the server starts and restarts it later; the second holds the
 * archive closed for a while, so each gets its own server from ownSpace.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { connectRaw, type RawClient } from '../e2e/support/rawClient.ts'
import { fillArchive } from './fullArchive.ts'
import { ownSpace } from './ownSpace.ts'

const anna = { name: 'anna', password: 'secret' }
const boris = { name: 'boris', password: 'secret' }

/** As the server kept a text before its archives were in SQLite. */
const formerly = (id: string, when: number, type: string, body: string) =>
  `item({ { "${body}", __array = true, attr = {}, name = "body" }, __array = true, name = "message",
  attr = { from = "boris@kavinta.test/phone", id = "${id}", type = "${type}", stamp = "2026-01-01T00:00:00Z" },
  key = "key-${id}", when = ${when}, with = "${type === 'chat' ? 'boris@kavinta.test' : 'message<groupchat'}" });\n`

/** What an archive holds: ids, times and words, oldest first. */
async function archived(client: RawClient, of?: string): Promise<string[]> {
  // received also holds whatever came earlier, so only the stanzas after this mark can belong to
  // the query. Its results come before the iq that closes it, hence none is missing.
  const seen = client.received.length
  await client.iq('set', '<query xmlns="urn:xmpp:mam:2"/>', of)
  // The space in front keeps id from matching the end of a longer name such as queryid.
  const attribute = (text: string, name: string) => new RegExp(` ${name}=['"]([^'"]*)`).exec(text)?.[1]
  return client.received
    .slice(seen)
    .filter((stanza) => stanza.includes('<result'))
    .map((stanza) => {
      // The id is read from the result tag alone, because the message inside may carry an id of
      // its own.
      const [result] = /<result[^>]*/.exec(stanza)!
      return `${attribute(result, 'id')} ${attribute(stanza, 'stamp')} ${/<body>([^<]*)/.exec(stanza)![1]}`
    })
}

test('texts that the server kept in files are all there, in their order, and come over only once', async () => {
  const room = 'home@groups.kavinta.test'
  const space = await ownSpace((folder) => {
    const keep = (host: string, store: string, name: string, texts: string[]) => {
      mkdirSync(join(folder, 'data', host, store), { recursive: true })
      writeFileSync(join(folder, 'data', host, store, `${name}.list`), texts.join(''))
    }
    // The file has b before a though b is a second later, so the expected list below shows that
    // the order of the file wins over the times.
    const texts = [formerly('b', 1_700_000_002, 'chat', 'Чай & \\"мёд\\"'), formerly('a', 1_700_000_001, 'chat', 'Да')]
    keep('kavinta%2etest', 'archive', 'anna', texts)
    keep('groups%2ekavinta%2etest', 'muc_log', 'home', [formerly('c', 1_700_000_003, 'groupchat', 'Кто едет?')])
  })
  await space.addPeople([anna, boris])
  // 1_700_000_002 is 22:13:22 UTC. The ids are the files' keys, and the words stay escaped as they
  // are in the raw XML.
  const old = ['key-b 2023-11-14T22:13:22Z Чай &amp; &quot;мёд&quot;', 'key-a 2023-11-14T22:13:21Z Да']
  const her = await connectRaw(space, anna)
  expect(await archived(her)).toEqual(old)
  const his = await connectRaw(space, boris)
  his.send('<message xmlns="jabber:client" type="chat" to="anna@kavinta.test"><body>Новое</body></message>')
  await her.receives(/Новое/)
  her.send(`<presence xmlns="jabber:client" to="${room}/anna"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
  await her.receives(/code=['"]110/)
  expect(await archived(her, room)).toEqual(['key-c 2023-11-14T22:13:23Z Кто едет?'])

  await space.restart(0)
  const later = await archived(await connectRaw(space, anna))
  // The new text's id and time can't be foreseen, so only its end is compared. The full list would
  // show old texts taken over a second time.
  expect(later).toEqual([...old, expect.stringMatching(/ Новое$/)])
})

test('what the archive can’t keep is delivered to nobody, and its writer hears of it', async () => {
  const space = await ownSpace()
  await space.addPeople([anna, boris])
  const [her, his] = [await connectRaw(space, anna), await connectRaw(space, boris)]
  const room = 'home@groups.kavinta.test'
  for (const client of [her, his]) {
    client.send(
      `<presence xmlns="jabber:client" to="${room}/${client.address[0]}"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
    )
    await client.receives(/code=['"]110/)
  }
  const write = (id: string, type: string, body: string) =>
    her.send(
      `<message xmlns="jabber:client" type="${type}" id="${id}" to="${type === 'chat' ? 'boris@kavinta.test' : room}"><body>${body}</body><store xmlns="urn:xmpp:hints"/></message>`,
    )
  // The lookaheads accept id and type in either order.
  const refusal = (id: string) =>
    new RegExp(`<message(?=[^>]* id=['"]${id}['"])(?=[^>]* type=['"]error)[^]*<resource-constraint`)
  const makeRoom = await fillArchive(space)
  write('a1', 'chat', 'Раз')
  write('g1', 'groupchat', 'Раз')
  await her.receives(refusal('a1'))
  await her.receives(refusal('g1'))
  write('ring', 'chat', '') // a call goes on
  await his.receives(/id=['"]ring/)
  await makeRoom()
  write('a2', 'chat', 'Два')
  write('g2', 'groupchat', 'Два')
  // Once the second texts are here, the first ones would have come too, which gives the checks for
  // their absence a meaning.
  await his.receives(/id=['"]a2/)
  await his.receives(/id=['"]g2/)
  expect(his.received.join()).not.toContain('Раз')
  expect(her.received.join()).not.toContain('Раз')
  const words = async (of?: string) => (await archived(his, of)).map((text) => text.split(' ').at(-1))
  expect([await words(), await words(room)]).toEqual([['Два'], ['Два']])
})
