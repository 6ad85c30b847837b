import fc from 'fast-check'
import { expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { tries } from '@/core/testing/tries'
import { prepareTestDevices, twoTestDevices } from '@/crypto/testing/device'
import { xml } from '@/xmpp/client/createXmppClient'

prepareTestDevices()

const kind = fc.constantFrom('call', 'music', 'moderation', 'reactions', 'link', 'p2p-file', 'geo', 'odd')
const child = fc.oneof(
  fc.json().map((text): unknown => JSON.parse(text)),
  fc.record({
    name: fc.constantFrom('reactions', 'music', '__proto__', ''),
    attrs: fc.dictionary(fc.string(), fc.oneof(fc.string(), fc.nat())),
    children: fc.array(fc.oneof(fc.string(), fc.constant(null))),
  }),
)

test('a contact may seal whatever he likes: it is refused, and the next real action arrives', async () => {
  const { here, there, boris } = await twoTestDevices()
  const addresses = { type: 'chat', from: here.jid, to: there.jid }
  const envelope = fc
    .record(
      {
        v: fc.constantFrom(1, 2, '1'),
        kind,
        sender: fc.constantFrom(here.omemo.account, boris, 'eve@kavinta.test'),
        senderRoute: fc.constantFrom(here.jid, here.omemo.account, boris),
        recipient: fc.constantFrom(boris, here.omemo.account),
        to: fc.constantFrom(boris, there.jid, here.jid),
        type: fc.constantFrom('chat', 'groupchat'),
        cabin: fc.oneof(fc.constant(null), fc.dictionary(fc.constantFrom('from', 'to'), fc.string())),
        issuedAt: fc.oneof(fc.constant(Date.now()), fc.double()),
        nonce: fc.oneof(fc.constant('0'.repeat(32)), fc.string()),
        child,
      },
      { requiredKeys: [] },
    )
    .map((fields) => JSON.stringify(fields))
  const text = fc.oneof({ weight: 4, arbitrary: envelope }, fc.json(), fc.string({ minLength: 1 }))
  await fc.assert(
    fc.asyncProperty(text, kind, async (payload, outside) => {
      const sealed = await here.seals(boris, payload)
      const control = xml('control', { xmlns: CONTROL_NS, kind: outside })
      await expect(there.openControl(xml('message', addresses, ...sealed!, control))).rejects.toThrow()
    }),
    tries(60),
  )
  const reactions = xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' }, xml('reaction', {}, '👍'))
  const real = await here.sealControl('reactions', boris, 'chat', reactions)
  expect(await there.openControl(xml('message', addresses, ...real))).toBeTruthy()
})
