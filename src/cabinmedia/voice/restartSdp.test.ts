import fc from 'fast-check'
import { expect, test } from 'vitest'
import { remoteCandidates } from '@/cabinmedia/link/candidates'
import { iceRestartCredentials, restartRemoteSdp, restartTransportContents } from '@/cabinmedia/voice/restartSdp'
import chromiumOffer from '@/calls/testing/videoOffer.sdp?raw'
import { NS } from '@/core/namespaces'
import { tries } from '@/core/testing/tries'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const credentials = { ufrag: 'newU', pwd: 'newPassword' }
const lines = (sdp: string, pattern: RegExp) => sdp.split(/\r?\n/).filter((line) => pattern.test(line))

test('an offer is rebuilt with new credentials, open to both roles, and without addresses', () => {
  const rebuilt = restartRemoteSdp(chromiumOffer.replaceAll('setup:actpass', 'setup:active'), '', credentials, 'offer')
  expect(rebuilt).not.toMatch(/a=(candidate|end-of-candidates)/)
  expect(new Set(lines(rebuilt, /a=(ice-ufrag|ice-pwd|setup)/))).toEqual(
    new Set(['a=ice-ufrag:newU', 'a=ice-pwd:newPassword', 'a=setup:actpass']),
  )
  const untouched = /^(?!a=(candidate|end-of|ice-ufrag|ice-pwd|setup)).+/
  expect(lines(rebuilt, untouched)).toEqual(lines(chromiumOffer, untouched))
})

test('an answer keeps to what both sides still offer, and takes the other role', () => {
  const session = (text: string) => text.replaceAll(' | ', '\r\n')
  const codecs = 'a=rtpmap:111 opus/48000/2 | a=rtpmap:63 red/48000/2 | a=rtpmap:8 PCMA/8000'
  const theirs = session(
    `v=0 | m=audio 9 UDP/TLS/RTP/SAVPF 111 63 8 | a=setup:actpass | a=sendrecv | a=extmap:1 urn:level | a=extmap:2 urn:time | ${codecs} | a=rtcp-fb:* nack | a=rtcp-fb:8 nack`,
  )
  const ours = session('m=audio 9 UDP/TLS/RTP/SAVPF 111 8 | a=setup:passive | a=extmap:5 urn:level')
  const offer = session('m=audio 9 UDP/TLS/RTP/SAVPF 111 63 | a=recvonly')
  expect(restartRemoteSdp(theirs, ours, credentials, 'answer', offer)).toBe(
    session(
      'v=0 | m=audio 9 UDP/TLS/RTP/SAVPF 111 | a=setup:active | a=sendonly | a=extmap:1 urn:level | a=rtpmap:111 opus/48000/2 | a=rtcp-fb:* nack | ',
    ),
  )
})

test('only credentials that were never seen begin a restart', () => {
  const jingle = xml('jingle', { xmlns: NS.JINGLE }, ...restartTransportContents(chromiumOffer))
  expect(jingle.toString()).not.toMatch(/fingerprint|description/)
  expect(iceRestartCredentials(jingle, ['old'])).toEqual({ ufrag: 'wgzI', pwd: '+rmwlAsP3JVtbvviAzmiy14a' })
  expect(iceRestartCredentials(jingle, ['old', 'wgzI'])).toBeNull()
  expect(iceRestartCredentials(jingle, [])).toBeNull()
})

test('hostile: new credentials and addresses bring no lines of their own', () => {
  const rebuild = (given: typeof credentials) => restartRemoteSdp(chromiumOffer, '', given, 'offer').split(/\r?\n/)
  const expected = rebuild(credentials).length
  const withChildren = (element: Element): Element[] => [element, ...element.getChildElements().flatMap(withChildren)]
  const evil = fc.constantFrom('a\r\na=evil', 'a\nm=audio 9', '\u2028', 'a b', '', 'ok')
  fc.assert(
    fc.property(fc.nat(), fc.nat(), evil, (place, key, value) => {
      const jingle = xml('jingle', { xmlns: NS.JINGLE }, ...restartTransportContents(chromiumOffer))
      const all = withChildren(jingle)
      const { attrs } = all[place % all.length]!
      attrs[Object.keys(attrs)[key % Object.keys(attrs).length]!] = value
      try {
        const found = iceRestartCredentials(jingle, ['old'])
        if (found) expect(rebuild(found)).toHaveLength(expected)
        for (const { candidate } of remoteCandidates(jingle)) expect(candidate).toMatch(/^candidate:.*$/)
      } catch (error) {
        expect((error as Error).message).toBe('Некорректные параметры медиапотока')
      }
    }),
    tries(50),
  )
})
