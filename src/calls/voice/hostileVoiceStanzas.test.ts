import fc from 'fast-check'
import { expect, test } from 'vitest'
import { isRevocation, readFeatures, readGrant, refusalCondition } from '@/calls/voice/voiceStanzas'
import { NS } from '@/core/namespaces'
import { tries } from '@/core/testing/tries'
import { type Element, NS_STANZAS, xml } from '@/xmpp/client/createXmppClient'

test('a voice server that answers nonsense grants nothing and takes nothing away', () => {
  const xmlns = fc.constantFrom('urn:tremzor:voice-owner:1', NS.DISCO_INFO, NS_STANZAS, '')
  const attribute = fc.oneof(fc.constantFrom('1', 'r1', 'revoked', '60', '0123456789ab'), fc.string())
  const element = fc.letrec<{ node: Element }>((tie) => ({
    node: fc
      .tuple(
        fc.constantFrom('voice', 'query', 'feature', 'error', 'text', 'conflict'),
        xmlns,
        fc.dictionary(fc.constantFrom('v', 'state', 'request', 'token', 'ttl', 'var'), attribute),
        fc.array(fc.oneof({ depthSize: 'small' }, fc.string(), tie('node')), { maxLength: 3 }),
      )
      .map(([name, ns, attrs, children]) => xml(name, { ...attrs, xmlns: ns }, ...children)),
  })).node
  fc.assert(
    fc.property(fc.array(element, { maxLength: 3 }), (children) => {
      const answer = xml('iq', { type: 'result' }, ...children)
      readFeatures(answer)
      refusalCondition(answer)
      expect(readGrant(answer, 'r1', 'the-token-we-hold')).toBeNull()
      expect(isRevocation(xml('message', { type: 'headline' }, ...children), 'r1', 'the-token-we-hold')).toBe(false)
    }),
    tries(300),
  )
})
