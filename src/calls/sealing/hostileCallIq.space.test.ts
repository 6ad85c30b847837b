import fc from 'fast-check'
import { expect, test } from 'vitest'
import { arriving, jingleIq, twoCallDevices } from '@/calls/testing/callDevice'
import { NS } from '@/core/namespaces'
import { tries } from '@/core/testing/tries'
import { prepareTestDevices } from '@/crypto/testing/device'
import { xml } from '@/xmpp/client/createXmppClient'

prepareTestDevices()

test('a contact may seal whatever he likes into a call: it is refused, and the next real signal opens', async () => {
  const { here, there, anna, boris } = await twoCallDevices()
  const tree = fc.record({
    name: fc.constantFrom('jingle', '__proto__', ''),
    attrs: fc.dictionary(fc.constantFrom('xmlns', 'sid', 'constructor'), fc.oneof(fc.string(), fc.nat())),
    children: fc.array(fc.oneof(fc.string(), fc.constant(null))),
  })
  const envelope = fc
    .record(
      {
        v: fc.constantFrom(1, '1'),
        type: fc.constantFrom('set', 'result'),
        id: fc.constantFrom('j1', 'j 1'),
        sender: fc.constantFrom(here.jid, boris),
        recipient: fc.constantFrom(boris, anna),
        routeTo: fc.constantFrom(there.jid, here.jid, 7),
        issuedAt: fc.oneof(fc.constant(Date.now()), fc.double()),
        nonce: fc.constantFrom(crypto.randomUUID(), 'x'),
        jingle: fc.oneof(tree, fc.jsonValue()),
        cabinKeys: fc.constantFrom(true, 1),
      },
      { requiredKeys: [] },
    )
    .map((fields) => JSON.stringify(fields))
  const text = fc.oneof({ weight: 4, arbitrary: envelope }, fc.json(), fc.string({ minLength: 1 }))
  await fc.assert(
    fc.asyncProperty(text, async (payload) => {
      const elements = await here.seals(boris, payload)
      const encrypted = elements!.find((element) => element.is('encrypted', NS.OMEMO))
      const call = xml('call', { xmlns: 'urn:tremzor:call:encrypted:1' }, encrypted)
      const iq = xml('iq', { type: 'set', id: 'j1', from: here.jid, to: there.jid }, call)
      await expect(there.openCallIq(iq)).rejects.toMatchObject({ name: 'CallSignalSecurityError' })
    }),
    tries(60),
  )
  expect(await there.openCallIq(arriving(await here.sealCallIq(jingleIq(there.jid)), here.jid))).toBeDefined()
})
