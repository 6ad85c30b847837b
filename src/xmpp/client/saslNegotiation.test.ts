import type { Client, Element } from '@xmpp/client-core'
import type { StreamFeatures } from '@xmpp/stream-features'
import { expect, test } from 'vitest'
import { xml } from '@/xmpp/client/createXmppClient'
import { anonymous, plain, scramSha1 } from '@/xmpp/client/saslMechanisms'
import { type Credentials, negotiateSasl } from '@/xmpp/client/saslNegotiation'

const NS_SASL = 'urn:ietf:params:xml:ns:xmpp-sasl'
const login = { username: 'anna', password: 'secret' }

/** Offers mechanisms and answers the first thing the client sends. */
async function negotiate(offered: string[], credentials: Credentials, answer: Element, secure = true) {
  let run: Parameters<StreamFeatures['use']>[2] | undefined
  const registry = negotiateSasl({ use: (_name, _xmlns, handler) => (run = handler) }, 'kavinta.test', credentials)
  for (const mechanism of [plain, anonymous, scramSha1]) registry.use(mechanism)

  const sent: Element[] = []
  let listener: ((element: Element) => void) | undefined
  const client = {
    on: (_event: string, added: typeof listener) => (listener = added),
    removeListener: () => (listener = undefined),
    isSecure: () => secure,
    restart: () => Promise.resolve(),
    send(element: Element) {
      sent.push(element)
      queueMicrotask(() => listener?.(answer))
      return Promise.resolve()
    },
  }
  const feature = xml('mechanisms', { xmlns: NS_SASL }, ...offered.map((name) => xml('mechanism', {}, name)))
  const context = { entity: client as unknown as Client, stanza: feature, type: '', id: '' }
  await run!(context, () => Promise.resolve(), feature)
  return sent[0]!.attrs.mechanism
}

const success = xml('success', { xmlns: NS_SASL })

test.each<[string, string[], Credentials, boolean, string]>([
  ['the first known one', ['SCRAM-SHA-1', 'PLAIN'], login, true, 'PLAIN'],
  ['PLAIN on an open line when nothing else is there', ['PLAIN'], login, false, 'PLAIN'],
  ['anonymous without a login', ['PLAIN', 'ANONYMOUS'], {}, true, 'ANONYMOUS'],
  ['what the credentials decide', ['PLAIN'], (authenticate) => authenticate(login, 'PLAIN'), true, 'PLAIN'],
])('takes %s', async (_case, offered, credentials, secure, expected) => {
  expect(await negotiate(offered, credentials, success, secure)).toBe(expected)
})

test.each<[string, string[], Credentials, string]>([
  [
    'an unknown one',
    ['GSSAPI', 'OAUTH'],
    login,
    'No compatible mechanism (server: GSSAPI, OAUTH; client: PLAIN, ANONYMOUS, SCRAM-SHA-1)',
  ],
  [
    'anonymous, which would accept any password',
    ['ANONYMOUS'],
    login,
    'No compatible mechanism (server: ANONYMOUS; client: PLAIN, ANONYMOUS, SCRAM-SHA-1)',
  ],
  [
    'one that the credentials want but nobody registered',
    ['PLAIN'],
    (authenticate) => authenticate(login, 'X'),
    'No compatible mechanism (wanted X, registered: PLAIN, ANONYMOUS, SCRAM-SHA-1)',
  ],
])('refuses %s, and not as a wrong password', async (_case, offered, credentials, message) => {
  await expect(negotiate(offered, credentials, success)).rejects.toMatchObject({ name: 'Error', message })
})

test.each([
  [xml('failure', { xmlns: NS_SASL }, xml('not-authorized')), 'not-authorized', 'not-authorized'],
  [
    xml('failure', { xmlns: NS_SASL }, xml('account-disabled'), xml('text', {}, 'Ask us')),
    'account-disabled',
    'Ask us',
  ],
  [xml('failure', { xmlns: NS_SASL }), 'unknown', 'unknown'],
])('a refusal carries its condition and text: %s', async (failure, condition, message) => {
  await expect(negotiate(['PLAIN'], login, failure)).rejects.toMatchObject({ name: 'SASLError', condition, message })
})

test('a server that cannot prove that it knows the password is refused', async () => {
  await expect(negotiate(['SCRAM-SHA-1'], login, success)).rejects.toThrow('does not know the password')
})
