import { expect, test } from 'vitest'
import { parseTransferControl } from '@/media/transfer/channelMessages'
import { P2P_FILE_NS } from '@/media/transfer/transferLimits'
import { buildP2pFileElement, type P2pFileSignal, parseP2pFileElement } from '@/media/transfer/transferSignals'
import { xml } from '@/xmpp/client/createXmppClient'

const id = 'p2p_1_abc'

const signals: P2pFileSignal[] = [
  { action: 'offer', id, name: 'a.zip', size: 123, mime: 'application/zip', chunkSize: 65_536 },
  { action: 'accept', id },
  { action: 'decline', id, reason: 'Отклонено получателем' },
  { action: 'rtc-answer', id, sdp: 'v=0 – ответ' },
  { action: 'rtc-ice', id, candidate: { candidate: 'candidate:1 1 udp', sdpMid: '0', sdpMLineIndex: 0 } },
]
test.each(signals)('$action is understood on the other side', (signal) => {
  expect(parseP2pFileElement(buildP2pFileElement(signal))).toEqual(signal)
})

test('the offer has the form that other versions read', () => {
  expect(buildP2pFileElement(signals[0]!).attrs).toEqual({
    xmlns: P2P_FILE_NS,
    action: 'offer',
    id,
    name: 'a.zip',
    size: '123',
    mime: 'application/zip',
    chunk: '65536',
  })
})

const offer = { action: 'offer', id, size: '1' }
test.each<[string, Record<string, string>, string?]>([
  ['no size', { action: 'offer', id }],
  ['an empty file', { ...offer, size: '0' }],
  ['more than 20 GiB', { ...offer, size: '21474836481' }],
  ['a part of a byte', { ...offer, size: '1.5' }],
  ['a small chunk', { ...offer, chunk: '4095' }],
  ['a large chunk', { ...offer, chunk: '262145' }],
  ['a short id', { ...offer, id: 'p2p_123' }],
  ['a long id', { ...offer, id: 'p'.repeat(49) }],
  ['another action', { action: 'open', id }],
  ['no description', { action: 'rtc-offer', id }],
  ['a description that is not base64', { action: 'rtc-offer', id }, 'v=0'],
  ['a description that is too long', { action: 'rtc-offer', id }, 'QUFB'.repeat(12_001)],
  ['a candidate that is not one', { action: 'rtc-ice', id }, btoa('{"candidate":1}')],
])('nothing comes of %s', (_, attrs, body) => {
  const element = xml('p2p-file', { xmlns: P2P_FILE_NS, ...attrs }, ...(body ? [xml('body', {}, body)] : []))
  expect(parseP2pFileElement(element)).toBeUndefined()
})

test('an offer names what it leaves out, and a name cannot leave its folder', () => {
  const element = xml('p2p-file', { xmlns: P2P_FILE_NS, ...offer, size: '21474836480', name: '../CON.txt' })
  const { name, chunkSize, mime } = parseP2pFileElement(element) as P2pFileSignal & { action: 'offer' }
  expect({ name, chunkSize, mime }).toEqual({ name: '_CON.txt', chunkSize: 65_536, mime: 'application/octet-stream' })
})

test.each<[string, unknown]>([
  ['{"t":"ack","bytes":5}', { t: 'ack', bytes: 5 }],
  ['{"t":"done","bytes":0}', { t: 'done', bytes: 0 }],
  [`{"t":"error","message":"${'x'.repeat(300)}"}`, { t: 'error', message: 'x'.repeat(240) }],
  ['{"t":"ack","bytes":-1}', undefined],
  ['{"t":"done","bytes":1.5}', undefined],
  ['{"t":"done"}', undefined],
  ['null', undefined],
  ['{', undefined],
  [`{"t":"ack","bytes":5}${' '.repeat(4096)}`, undefined],
])('on the channel, %s', (text, meaning) => {
  expect(parseTransferControl(text)).toEqual(meaning)
})
