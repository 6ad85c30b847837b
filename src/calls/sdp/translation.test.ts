import { xml, type Element } from '@xmpp/client-core'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import {
  candidateLine,
  candidateTransportInfo,
  countJingleCandidates,
  jingleCandidateKeys,
  parseCandidateLine,
  sdpCandidateKeys,
} from '@/calls/sdp/candidates'
import { jingleAnswerToSdp, jingleContentToSdpSection, jingleToSdp, jingleTransports } from '@/calls/sdp/jingleToSdp'
import { readSdp, sdpIceCredentials } from '@/calls/sdp/readSdp'
import { contentsForMids, sdpToJingleContents, sdpToTransportContents } from '@/calls/sdp/sdpToJingle'
import { callElementToTree } from '@/core/protocol/elementTree'
import { NS } from '@/core/namespaces'
import { tries } from '@/core/testing/tries'
import videoOffer from '@/calls/testing/videoOffer.sdp?raw'

const REFUSED = 'Некорректные параметры медиапотока'
const offerJingle = (sdp = videoOffer) => {
  const { contents, group } = sdpToJingleContents(sdp, 'initiator')
  return xml('jingle', { xmlns: NS.JINGLE }, group, ...contents)
}
const contentOf = (jingle: Element, name: string) =>
  jingle.getChildren('content').find(({ attrs }) => attrs.name === name)!
const descriptionOf = (jingle: Element, name: string) => contentOf(jingle, name).getChild('description')!

test('a browser’s offer becomes the contents of its voice and its picture', () => {
  const jingle = offerJingle()
  expect(jingle.getChildren('content').map(({ attrs }) => [attrs.name, attrs.creator, attrs.senders])).toEqual([
    ['0', 'initiator', 'both'],
    ['1', 'initiator', 'both'],
  ])
  expect(
    jingle
      .getChild('group')!
      .getChildren('content')
      .map(({ attrs }) => attrs.name),
  ).toEqual(['0', '1', '2'])
  expect(descriptionOf(jingle, '0').getChildren('payload-type')[0]!.toString()).toBe(
    '<payload-type id="111" name="opus" clockrate="48000" channels="2">' +
      '<parameter name="minptime" value="10"/><parameter name="useinbandfec" value="1"/>' +
      '<rtcp-fb xmlns="urn:xmpp:jingle:apps:rtp:rtcp-fb:0" type="transport-cc"/></payload-type>',
  )
  expect(descriptionOf(jingle, '0').getChildren('payload-type')[1]!.getChildren('parameter')).toEqual([]) // "111/111"
  const transport = contentOf(jingle, '0').getChild('transport', NS.JINGLE_ICE_UDP)!
  expect(transport.attrs).toMatchObject({ ufrag: 'wgzI', pwd: '+rmwlAsP3JVtbvviAzmiy14a' })
  expect(transport.getChildren('candidate').map(({ attrs }) => [attrs.type, attrs.relAddr, attrs.tcptype])).toEqual([
    ['host', undefined, undefined],
    ['host', undefined, 'active'],
    ['srflx', '10.0.0.2', undefined],
  ])
  expect(callElementToTree(jingle).name).toBe('jingle') // the sealer takes texts only
})

test('back in the same terms: codecs, extensions, addresses and credentials survive the way through Jingle', () => {
  // Ports of sections, reduced sizes and pairs without "=" have no place in Jingle.
  const known = (sdp: string) =>
    readSdp(sdp).sections.map((section) => ({
      ...section,
      port: '',
      extmapAllowMixed: true,
      formats: section.formats.filter(({ text }) => text.includes('=')),
    }))
  const back = jingleToSdp(offerJingle(), 'offer')
  expect(known(back)).toEqual(known(videoOffer).slice(0, 2))
  expect(back).toMatch(/^v=0\r\no=- 0 0 IN IP4 0\.0\.0\.0\r\ns=-\r\nt=0 0\r\na=group:BUNDLE 0 1\r\n/)
  expect(sdpCandidateKeys(back)).toEqual(jingleCandidateKeys(offerJingle()))
  expect(countJingleCandidates(offerJingle())).toBe(3)
})

test('credentials and mids of digits stay texts', () => {
  const digits = videoOffer.replaceAll('wgzI', '1234')
  expect(sdpIceCredentials(digits).ufrag).toBe('1234')
  expect(readSdp(videoOffer).sections[0]!.mid).toBe('0')
  expect(readSdp(videoOffer.replaceAll(/a=mid:.*\n/g, '')).sections.map(({ mid }) => mid)).toEqual(['0', '1', '2'])
})

test('feedback for all payloads is repeated for each; who offers never insists on the active side', () => {
  const jingle = offerJingle(
    videoOffer.replace('a=rtcp-fb:111 transport-cc', 'a=rtcp-fb:* nack pli').replaceAll('actpass', 'active'),
  )
  for (const payload of descriptionOf(jingle, '0').getChildren('payload-type'))
    expect(payload.getChild('rtcp-fb')!.attrs).toMatchObject({ type: 'nack', subtype: 'pli' })
  expect(contentOf(jingle, '0').getChild('transport')!.getChild('fingerprint')!.attrs.setup).toBe('actpass')
})

test.each(['a=extmap:0 urn:x', 'a=extmap:257 urn:x', 'a=extmap:4352 urn:x', 'a=extmap:5 urn:x a\tb=1\u0007'])(
  'refuses our own extension %j',
  (line) => {
    expect(() => sdpToJingleContents(videoOffer.replace(/a=extmap:1 .*/, line), 'initiator')).toThrow(REFUSED)
  },
)

test('leaves out encrypted extensions, and keeps the attributes of others', () => {
  const sdp = videoOffer.replace(
    /a=extmap:1 .*/,
    'a=extmap:1 urn:ietf:params:rtp-hdrext:encrypt urn:hidden\na=extmap:7/sendonly urn:shown vad=on  plain',
  )
  const extensions = descriptionOf(offerJingle(sdp), '0').getChildren('rtp-hdrext')
  expect(extensions.map(({ attrs }) => attrs.uri)).not.toContain('urn:hidden')
  expect(jingleToSdp(offerJingle(sdp), 'offer')).toContain('a=extmap:7/sendonly urn:shown vad=on plain\r\n')
})

const answerWith = (change: (jingle: Element) => void) => {
  const jingle = offerJingle()
  change(jingle)
  return jingleAnswerToSdp(jingle, videoOffer)
}
const outline = (sdp: string) => readSdp(sdp).sections.map(({ media, port, mid }) => `${media} ${mid} ${port === '0'}`)

test('an answer has the sections of our offer, whatever the peer calls them', () => {
  expect(outline(answerWith((jingle) => jingle.remove(contentOf(jingle, '0'))))).toEqual([
    'audio 0 true',
    'video 1 false',
    'application 2 true',
  ])
  const renamed = answerWith((jingle) => {
    for (const content of jingle.getChildren('content')) content.attrs.name = `their-${content.attrs.name}`
  })
  expect(outline(renamed)).toEqual(['audio 0 false', 'video 1 false', 'application 2 true'])
  expect(renamed).toContain('a=group:BUNDLE 0 1 2\r\n')
})

test('what we don’t take is left out of our answer, and rejected in the peer’s connection', () => {
  const { contents } = sdpToJingleContents(
    videoOffer.replace(/^m=video .*/m, 'm=video 0 UDP/TLS/RTP/SAVPF 0'),
    'responder',
  )
  expect(outline(jingleAnswerToSdp(xml('jingle', {}, ...contents), videoOffer))[1]).toBe('video 1 true')
})

test('an answer sends only what our offer takes, with extensions that it lists', () => {
  const receiving = videoOffer.replace('a=sendrecv', 'a=recvonly')
  const jingle = offerJingle()
  descriptionOf(jingle, '0').append(xml('rtp-hdrext', { xmlns: NS.JINGLE_RTP_HDREXT, id: '9', uri: 'urn:unknown' }))
  const sdp = jingleAnswerToSdp(jingle, receiving)
  expect(readSdp(sdp).sections[0]!.direction).toBe('sendonly')
  expect(sdp).not.toContain('urn:unknown')
  expect(sdp).toContain('a=extmap:4 urn:ietf:params:rtp-hdrext:sdes:mid\r\n')
})

test('a bare content gets the usual port and codec; one without a transport gives no section', () => {
  const description = xml('description', { xmlns: NS.JINGLE_RTP, media: 'audio' })
  const transport = xml('transport', { xmlns: NS.JINGLE_ICE_UDP })
  const section = jingleContentToSdpSection(xml('content', { name: 'voice' }, description, transport), 'offer')!
  expect(section.lines[0]).toBe('m=audio 9 UDP/TLS/RTP/SAVPF 111')
  expect(section.name).toBe('voice')
  expect(jingleContentToSdpSection(xml('content', {}, description), 'offer')).toBeNull()
})

test('a candidate of ours travels with the credentials that it belongs to', () => {
  const ice = { ufrag: 'u', pwd: 'p' }
  const line = 'candidate:1 1 UDP 5 192.0.2.1 900 typ relay raddr 10.0.0.1 rport 7 generation 0 ufrag u'
  for (const candidate of [line, `a=${line}`, line.slice('candidate:'.length)]) {
    const content = candidateTransportInfo('0', { candidate }, ice)!
    const [transport] = jingleTransports(xml('jingle', {}, content))
    expect(transport).toEqual({
      ...ice,
      name: '0',
      candidates: ['candidate:1 1 udp 5 192.0.2.1 900 typ relay raddr 10.0.0.1 rport 7'],
    })
  }
  expect(candidateTransportInfo('0', { candidate: '' }, ice)).toBeNull()
  expect(candidateLine({ ...parseCandidateLine(line) })).toContain('rport 7')
})

test('transports alone, and chosen contents', () => {
  const live = videoOffer.replace('m=video 9', 'm=video 0')
  const [only, ...others] = sdpToTransportContents(live, {
    setup: 'passive',
    withCandidates: false,
    contentRef: (mid) => ({ name: `c${mid}`, creator: 'responder' }),
  })
  expect(others).toEqual([])
  expect(only!.attrs).toEqual({ creator: 'responder', name: 'c0' })
  expect(
    only!
      .getChild('transport')!
      .getChildElements()
      .map(({ name, attrs }) => [name, attrs.setup]),
  ).toEqual([['fingerprint', 'passive']])
  const [video] = contentsForMids(videoOffer, 'responder', ['1'], { creator: 'responder', senders: 'none' })
  expect(video!.attrs).toEqual({ creator: 'responder', name: '1', senders: 'none' })
  expect(countJingleCandidates(xml('jingle', {}, video!))).toBe(0)
})

test('hostile contents add no lines of their own', () => {
  const evil = fc.constantFrom('a\r\na=ice-pwd:x', 'a\nm=audio 9', '\u0085', 'a b', '', 'ok', '-1', '\u2028')
  const element = (jingle: Element): Element[] => [jingle, ...jingle.getChildElements().flatMap(element)]
  fc.assert(
    fc.property(fc.nat(), fc.nat(), evil, (place, key, value) => {
      const jingle = offerJingle()
      const all = element(jingle).filter(({ attrs }) => Object.keys(attrs).length > 0)
      const { attrs } = all[place % all.length]!
      attrs[Object.keys(attrs)[key % Object.keys(attrs).length]!] = value
      for (const convert of [() => jingleToSdp(jingle, 'offer'), () => jingleAnswerToSdp(jingle, videoOffer)]) {
        let sdp
        try {
          sdp = convert()
        } catch (error) {
          expect((error as Error).message).toBe(REFUSED)
          continue
        }
        expect(sdp.split('\r\n').every((line) => line === '' || /^[a-z]=[^\r\n\u0085\u2028]*$/.test(line))).toBe(true)
        expect(sdp).not.toMatch(/^a=ice-pwd:x$/m)
      }
    }),
    tries(300),
  )
})
