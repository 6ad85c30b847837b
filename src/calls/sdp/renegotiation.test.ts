import { xml } from '@xmpp/client-core'
import { expect, test } from 'vitest'
import {
  addContentsToOffer,
  answerInNumbersOf,
  applyRestartCredentials,
  contentAcceptAnswerSdp,
  liveMids,
  rebuildSdp,
  setSectionDirection,
} from '@/calls/sdp/editSdp'
import { jingleAnswerToSdp } from '@/calls/sdp/jingleToSdp'
import { readSdp } from '@/calls/sdp/readSdp'
import {
  choosePeerResource,
  classifyTransportAction,
  recoveryDelay,
  remoteRestartAction,
  restartSetup,
  type TransportState,
} from '@/calls/sdp/restartRules'
import { rejectedSection, splitSdp } from '@/calls/sdp/sdpLines'
import { contentsForMids, sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import videoOffer from '@/calls/testing/videoOffer.sdp?raw'

/** A call by voice alone, as the other side described it. */
const { head, sections } = splitSdp(videoOffer)
const voiceOnly = rebuildSdp({ head, sections: sections.slice(0, 1) })
const outline = (sdp: string) =>
  readSdp(sdp).sections.map(({ media, mid, direction }) => `${media} ${mid} ${direction}`)

test('a rebuilt description has the next version and names what is live', () => {
  const version = '18446744073709551615'
  const old = head.map((line) => line.replace('4887521888970026075 2', `1 ${version}`))
  const rejected = rejectedSection('video', '1')
  const rebuilt = rebuildSdp({ head: old, sections: [sections[0]!, rejected] })
  expect(rebuilt).toContain('o=- 1 18446744073709551616 IN')
  expect(rebuilt).toContain('a=group:BUNDLE 0\r\n')
  expect(rebuildSdp({ head: old, sections: [rejected] })).not.toContain('BUNDLE')
  const bare = old.filter((line) => !line.includes('BUNDLE'))
  expect(rebuildSdp({ head: bare, sections: [sections[0]!] })).toContain('t=0 0\r\na=group:BUNDLE 0\r\n')
})

test('the peer adds its picture: a section on the transport that is there', () => {
  const [video] = contentsForMids(videoOffer, 'responder', ['1'], { creator: 'responder', senders: 'responder' })
  video!.remove(video!.getChild('transport')!)
  video!.append(xml('transport', { xmlns: 'urn:xmpp:jingle:transports:ice-udp:1' }))
  const sdp = addContentsToOffer(voiceOnly, [video!], 'responder', 'active')
  expect(outline(sdp)).toEqual(['audio 0 sendrecv', 'video 1 sendonly'])
  const [voice, picture] = readSdp(sdp).sections
  for (const key of ['ufrag', 'pwd', 'fingerprint', 'setup'] as const) expect(picture![key]).toEqual(voice![key])
  expect(picture!.setup).toBe('active')
  expect(liveMids(sdp)).toEqual(['0', '1'])

  // Ours of the same name was taken back before.
  const takenBack = rebuildSdp({ head, sections: [sections[0]!, rejectedSection('video', '1')] })
  expect(outline(addContentsToOffer(takenBack, [video!], 'responder', 'active'))).toEqual(outline(sdp))
})

test('the peer accepts our picture, under our name or its own, or not', () => {
  const accept = (name?: string) => {
    const contents = name ? contentsForMids(videoOffer, 'responder', ['1'], { creator: 'initiator' }) : []
    for (const content of contents) content.attrs.name = name
    const offerSdp = setSectionDirection(videoOffer, '1', 'sendonly', undefined)
    return outline(contentAcceptAnswerSdp({ offerSdp, remoteSdp: voiceOnly, contents, peerRole: 'responder' }))
  }
  const taken = ['audio 0 sendrecv', 'video 1 recvonly', 'application 2 inactive']
  expect(accept('1')).toEqual(taken)
  expect(accept('theirs')).toEqual(taken)
  expect(accept()).toEqual(['audio 0 sendrecv', 'video 1 inactive', 'application 2 inactive'])
})

/** The numbers that both browsers really give to header extensions in a call from Firefox to Chromium. */
const FIREFOX_VOICE = { 1: 'ssrc-audio-level', 2: 'csrc-audio-level', 3: 'sdes:mid', 7: 'transport-wide-cc' }
const FIREFOX_VIDEO = { 3: 'sdes:mid', 4: 'abs-send-time', 5: 'toffset', 6: 'playout-delay', 7: 'transport-wide-cc' }
const CHROMIUM_VOICE = { 1: 'ssrc-audio-level', 7: 'transport-wide-cc', 3: 'sdes:mid' }
const CHROMIUM_VIDEO = { 2: 'abs-send-time', 3: 'sdes:mid', 5: 'playout-delay', 6: 'video-content-type', 14: 'toffset' }
const numbered = (...numbers: Record<number, string>[]) =>
  rebuildSdp({
    head,
    sections: numbers.map((names, index) => [
      ...sections[index]!.filter((line) => !line.startsWith('a=extmap:')),
      ...Object.entries(names).map(([id, name]) => `a=extmap:${id} urn:ietf:params:rtp-hdrext:${name}`),
    ]),
  })
const numbersIn = (sdp: string) => readSdp(sdp).sections.map(({ extmaps }) => extmaps.map(({ id }) => id).join(' '))

test('between two browsers no number of a header extension gets a second meaning', () => {
  const [offerSdp, remoteSdp] = [numbered(CHROMIUM_VOICE, CHROMIUM_VIDEO), numbered(FIREFOX_VOICE)]
  const contents = contentsForMids(offerSdp, 'initiator', ['1'], { creator: 'responder' })
  const answer = contentAcceptAnswerSdp({ offerSdp, remoteSdp, contents, peerRole: 'initiator' })
  expect(numbersIn(answer)).toEqual(['1 3 7', '2 3 5 6 14'])
  expect(numbersIn(answerInNumbersOf(numbered(CHROMIUM_VOICE), remoteSdp))).toEqual(['1 3 7'])

  // Chromium's picture gave way to Firefox's.
  const taken = new Map(readSdp(offerSdp).sections.flatMap(({ extmaps }) => extmaps.map(({ id, uri }) => [id, uri])))
  const added = contentsForMids(numbered(FIREFOX_VOICE, FIREFOX_VIDEO), 'initiator', ['1'], { creator: 'initiator' })
  const next = addContentsToOffer(numbered(CHROMIUM_VOICE), added, 'initiator', 'active', taken)
  expect(numbersIn(next)).toEqual(['1 3 7', '3 4 7'])
})

test('a restart replaces credentials and addresses, and leaves rejected sections alone', () => {
  const candidate = 'candidate:9 1 udp 5 192.0.2.9 9 typ host'
  const transport = { name: 'picture', ufrag: 'new', pwd: 'newer', candidates: [candidate] }
  const toMid = (name: string) => (name === 'picture' ? '1' : name)
  const count = (sdp: string) => readSdp(sdp).sections.map(({ ufrag, candidates }) => `${ufrag} ${candidates.length}`)
  const named = applyRestartCredentials(videoOffer, [transport], 'passive', toMid)
  expect(count(named)).toEqual(['new 0', 'new 1', 'new 0'])
  expect(readSdp(named).sections.map(({ setup }) => setup)).toEqual(['passive', 'passive', 'passive'])
  expect(count(applyRestartCredentials(videoOffer, [transport], undefined))).toEqual(['new 1', 'new 0', 'new 0'])
  const { contents } = sdpToJingleContents(videoOffer, 'responder')
  const withRejected = jingleAnswerToSdp(xml('jingle', {}, contents[0]), videoOffer)
  expect(count(applyRestartCredentials(withRejected, [transport], undefined))).toEqual(['new 1', ' 0', ' 0'])
  expect(applyRestartCredentials(videoOffer, [{ ...transport, pwd: '' }], 'passive')).toBe(videoOffer)
})

const transportCases: [action: string, Partial<TransportState>, meaning: string][] = [
  ['transport-replace', {}, 'offer'],
  ['transport-accept', { offerPending: true }, 'answer'],
  ['transport-accept', { offerPending: false }, 'stray'],
  ['transport-accept', { offerPending: true, acknowledged: false, answerNeedsAck: true }, 'stray'],
  ['transport-info', { newUfrag: false, offerPending: true }, 'candidates'],
  ['transport-info', { offerPending: true, setup: 'ACTPASS', dialect: 'info' }, 'offer'],
  ['transport-info', { offerPending: true, setup: 'active', dialect: 'replace' }, 'stray'],
  ['transport-info', { offerPending: true, dialect: 'replace' }, 'offer'],
  ['transport-info', { offerPending: true, setup: 'passive', dialect: 'info' }, 'answer'],
  ['transport-info', { offerPending: false, setup: 'passive' }, 'stray'],
  ['transport-info', { offerPending: true }, 'answer'],
  ['transport-info', { offerPending: true, acknowledged: false }, 'offer'],
  ['transport-reject', { offerPending: true }, 'stray'],
]
test.each(transportCases)('%s with %o is %s', (action, state, meaning) => {
  expect(classifyTransportAction(action, { newUfrag: true, offerPending: false, ...state })).toBe(meaning)
})

test('who restarts, and when', () => {
  expect(remoteRestartAction('initiator', 'have-local-offer')).toBe('ignore')
  expect(remoteRestartAction('initiator', 'have-local-offer', false)).toBe('rollback-apply')
  expect(remoteRestartAction('responder', 'have-local-offer')).toBe('rollback-apply')
  expect(remoteRestartAction('responder', 'have-remote-offer')).toBe('ignore')
  expect(recoveryDelay('initiator', 'failed', 'info')).toBe(0)
  expect(recoveryDelay('responder', 'disconnected', 'info')).toBe(10_000)
  expect(recoveryDelay('responder', 'failed', 'replace')).toBe(1500)
  expect(recoveryDelay('responder', 'connected', 'replace')).toBeNull()
  expect(restartSetup('a=setup:actpass', 'a=setup:active')).toBe('passive')
  expect(restartSetup('a=setup:passive', 'a=setup:active')).toBe('passive')
  expect(restartSetup(null, 'a=setup:actpass')).toBeUndefined()
})

test.each([
  ['a program that came back under a new tail', ['b/tc.x.1'], ['b/tc.x.2', 'b/other'], [], 'b/tc.x.2'],
  ['two of them: nobody knows which', ['b/tc.x.1'], ['b/tc.x.2', 'b/tc.x.3'], [], 'b/tc.x.1'],
  ['still there', ['b/tc.x.1'], ['b/tc.x.1', 'b/tc.x.2'], [], 'b/tc.x.1'],
  [
    'known as dead, with one other of its kind',
    ['b/tc.x.1', 'b/tc.x.2'],
    ['b/tc.x.1', 'b/tc.x.2'],
    ['b/tc.x.1'],
    'b/tc.x.2',
  ],
  ['gone, and nobody like it', ['b/tc.x.1'], ['b/other'], [], 'b/tc.x.1'],
])('follows the peer’s device: %s', (_name, before, now, dead, chosen) => {
  expect(choosePeerResource('b/tc.x.1', before, now, new Set(dead))).toBe(chosen)
  expect(choosePeerResource(null, before, [...before, 'b/new'])).toBe('b/new')
})
