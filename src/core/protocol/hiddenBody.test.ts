import { expect, test } from 'vitest'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'

const uuid = '0f8fad5b-d9cb-469f-a165-70867728950e'
const control = {
  v: 1,
  kind: 'reactions',
  sender: 'olga@a.test',
  senderRoute: 'olga@a.test/pc',
  recipient: 'ivan@a.test',
  to: 'ivan@a.test',
  type: 'chat',
  issuedAt: 1,
  nonce: uuid,
  child: { name: 'reactions', attrs: { xmlns: 'urn:xmpp:reactions:0' }, children: [] },
}
const foreignChild = { ...control.child, attrs: { xmlns: 'urn:tremzor:music:0' } }

test.each([
  ['an ordinary text', 'Привет', {}, false],
  ['a first line of ours', 'urn:tremzor:room-invite:1\n{}', {}, true],
  ['that line without its end', 'urn:tremzor:room-invite:1', {}, false],
  ['a control payload', ` ${JSON.stringify(control)}`, {}, true],
  ['one with a further key', JSON.stringify({ ...control, cabin: {} }), {}, false],
  ['one whose child belongs to another kind', JSON.stringify({ ...control, child: foreignChild }), {}, false],
  ['JSON that somebody wrote', '{"v":1}', {}, false],
  ['a recovery answer that did not open', '🔒', { id: `OMREP-${uuid.toUpperCase()}`, omemoError: true }, true],
  ['an ordinary message that did not open', '🔒', { id: uuid, omemoError: true }, false],
  [
    'a recovery request without its first line',
    '{"type":"request","messageId":"m1"}',
    { originId: `omrec-${uuid}`, encrypted: true },
    true,
  ],
  [
    'a request under the id of an answer',
    '{"type":"request","messageId":"m1"}',
    { id: `omrep-${uuid}`, encrypted: true },
    false,
  ],
])('%s', (_, text, context, hidden) => expect(isHiddenProtocolBody(text, context)).toBe(hidden))
