import { expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { xml } from '@/xmpp/client/createXmppClient'
import { unwrapCarbon } from '@/xmpp/session/carbons'

const me = 'anna@kavinta.test'
const boris = 'boris@kavinta.test/phone'
const copy = (kind: string, attrs: Record<string, string>) =>
  xml(kind, { xmlns: NS.CARBONS }, xml('forwarded', { xmlns: NS.FORWARD }, xml('message', { ...attrs }, xml('body'))))

test.each([
  ['received', { from: boris, to: `${me}/desk` }],
  ['sent', { from: `${me}/phone`, to: boris }],
] as const)('takes a %s copy from the own server', (kind, inner) => {
  const carbon = unwrapCarbon(xml('message', { from: me, to: `${me}/desk` }, copy(kind, inner)), `${me}/desk`)
  expect(carbon).toMatchObject({ direction: kind, message: { attrs: inner } })
})

const received = () => copy('received', { from: boris, to: me })
test.each([
  ['the own account with a resource', xml('message', { from: `${me}/x` }, received())],
  ['someone else', xml('message', { from: boris }, received())],
  ['the own server, for another account', xml('message', { from: me, to: boris }, received())],
  [
    'the own server, both ways at once',
    xml('message', { from: me }, received(), copy('sent', { from: me, to: boris })),
  ],
  ['the own server, of what another account sent', xml('message', { from: me }, copy('sent', { from: boris, to: me }))],
  [
    'the own server, of what another account got',
    xml('message', { from: me }, copy('received', { from: me, to: boris })),
  ],
  ['the own server, empty', xml('message', { from: me }, xml('received', { xmlns: NS.CARBONS }))],
])('refuses a copy from %s', (_case, message) => expect(unwrapCarbon(message, `${me}/desk`)).toBeNull())

test('refuses every copy while nobody is signed in', () => {
  expect(unwrapCarbon(xml('message', { from: me }, received()), null)).toBeNull()
})
