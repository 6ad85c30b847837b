import { xml, type Element } from '@xmpp/client-core'
import { expect, test } from 'vitest'
import { isOmemoMessage, omemoFallbackBody } from '@/core/protocol/omemoElements'
import { isSignalChatMessage } from '@/core/protocol/signalIds'

const uuid = '0f8fad5b-d9cb-469f-a165-70867728950e'
const message = (child?: Element, id = uuid) => xml('message', { id, xmlns: 'jabber:client' }, child)

test.each([
  ['legacy OMEMO', message(xml('encrypted', { xmlns: 'eu.siacs.conversations.axolotl' })), 'omemo'],
  ['newer OMEMO', message(xml('encrypted', { xmlns: 'urn:xmpp:omemo:2' })), 'omemo'],
  ['no namespace', message(xml('encrypted')), 'omemo'],
  ['another encryption', message(xml('encrypted', { xmlns: 'urn:xmpp:openpgp:0' })), ''],
  ['a Signal element', message(xml('encrypted', { xmlns: 'urn:tremzor:signal-chat:1' })), 'signal'],
  [
    'a Signal marker',
    message(xml('encryption', { xmlns: 'urn:xmpp:eme:0', namespace: 'urn:tremzor:lab:signal-chat:1' })),
    'signal',
  ],
  ['a Signal id', message(undefined, `signal-chat-${uuid}`), 'signal'],
  ['a Signal origin', message(xml('origin-id', { xmlns: 'urn:xmpp:sid:0', id: `signal-preview-${uuid}` })), 'signal'],
  ['a Signal id in capitals', message(undefined, `signal-chat-${uuid.toUpperCase()}`), ''],
])('encryption told by %s', (_, element, kind) => {
  expect([isOmemoMessage(element), isSignalChatMessage(element)]).toEqual([kind === 'omemo', kind === 'signal'])
})

test.each([
  ['This message is encrypted with OMEMO.', true],
  ['I sent you an OMEMO encrypted message but your client is old.', true],
  ['OMEMO – это шифрование', false],
  ['Your client does not support it', false],
])('a notice in place of the text: %s', (text, notice) => expect(omemoFallbackBody(text)).toBe(notice))
