import { expect, test } from 'vitest'
import { connectRaw } from '../e2e/support/rawClient.ts'
import { ownSpace } from './ownSpace.ts'

test('of two devices in a room the one that talks is shown and reached', async () => {
  const space = await ownSpace()
  const people = ['anna', 'boris'].map((name) => ({ name, password: 'secret' }))
  await space.addPeople(people)
  const [anna, boris] = people as [(typeof people)[0], (typeof people)[0]]
  const room = 'music-1@groups.kavinta.test'
  const enter = async (person: typeof anna, device: string) => {
    const client = await connectRaw(space, person, device)
    client.send(
      `<presence xmlns="jabber:client" to="${room}/${person.name}"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
    )
    await client.receives(/code=['"]110/)
    return client
  }
  const phone = await enter(anna, 'phone')
  const desk = await enter(anna, 'desk')
  const other = await enter(boris, 'other')
  for (const device of [desk, phone, desk]) {
    const seen = other.received.length
    device.send(
      `<presence xmlns="jabber:client" to="${room}/anna"><muji xmlns="urn:xmpp:jingle:muji:0"><preparing/></muji></presence>`,
    )
    await expect.poll(() => other.received.slice(seen).join()).toContain('<preparing')
    const presence = other.received.slice(seen).find((stanza) => stanza.includes('<preparing'))!
    expect(/<item[^>]* jid=['"]([^'"]*)/.exec(presence)![1]).toBe(device.address)
    const question = `odd:${seen}`
    other.send(`<iq xmlns="jabber:client" type="get" id="a" to="${room}/anna"><ask xmlns="${question}"/></iq>`)
    await device.receives(new RegExp(question))
  }

  // The phone learns that the computer talks in its place, and a phone that merely comes back changes nothing.
  const talks = '<muji xmlns="urn:xmpp:jingle:muji:0"><content/></muji>'
  const before = phone.received.length
  phone.send(`<presence xmlns="jabber:client" to="${room}/anna">${talks}</presence>`)
  await expect.poll(() => phone.received.slice(before).join()).toContain('<content')
  // Nor does one that only comes in, whatever order the server keeps them in.
  for (const silent of ['tablet', 'watch', 'laptop', 'television']) await enter(anna, silent)
  const named = [
    ...phone.received
      .slice(before)
      .join()
      .matchAll(/<talking[^>]* device=['"]([^'"]*)/g),
  ]
  expect(new Set(named.map(([, device]) => device))).toEqual(new Set([desk.address]))

  // The phone still talks when the computer has left the call.
  const seen = other.received.length
  desk.send(`<presence xmlns="jabber:client" to="${room}/anna"/>`)
  await expect.poll(() => other.received.slice(seen).join()).toContain('<content')
}, 60_000)
