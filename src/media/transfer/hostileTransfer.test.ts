import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { tries } from '@/core/testing/tries'
import { receiveFileChunks } from '@/media/transfer/receiveChunks'
import { wholeFileSink } from '@/media/transfer/saveSink'
import { shownTransfer, TestChannel, testTransfer } from '@/media/testing/transfer'
import { transferProgressText } from '@/media/transfer/transferFormats'
import { P2P_MAX_FILE_BYTES } from '@/media/transfer/transferLimits'
import { transferRuntimes } from '@/media/transfer/transferRuntime'
import { abortAllTransfers, handleP2pFileSignal } from '@/media/transfer/transferSession'
import { P2P_FILE_NS } from '@/media/transfer/transferLimits'
import { encodeBase64Utf8, parseP2pFileElement } from '@/media/transfer/transferSignals'
import { isTransferFinished, type P2pTransfer, useTransferStore } from '@/media/transfer/transferStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const RUNS = tries(150)
const id = 'p2p_test_1'
const boris = 'boris@space.test'
const phone = `${boris}/phone`
const room = 'club@groups.space.test'

let channel: TestChannel

/** Refuses whatever is no description or candidate, as the browser does. */
class TestConnection extends EventTarget {
  remoteDescription: object | null = null
  createDataChannel = () => channel
  createOffer = async () => ({ sdp: 'v=0' })
  createAnswer = this.createOffer
  setLocalDescription = () => new Promise(() => {}) // there is no server to send it through
  getStats = async () => new Map()
  addIceCandidate = () => Promise.reject(new DOMException('Error processing ICE candidate'))
  async setRemoteDescription({ sdp }: { sdp: string }) {
    if (sdp !== 'v=0') throw new DOMException('Failed to parse SessionDescription')
    this.remoteDescription = { sdp }
  }
  close(): void {}
}

function startAfresh(): void {
  abortAllTransfers()
  channel = new TestChannel()
  useSession.setState({
    jid: 'anna@space.test/here',
    activeJid: boris,
    contacts: [{ jid: room, name: 'Клуб', kind: 'group' }],
  })
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('RTCPeerConnection', TestConnection)
})
afterEach(() => {
  abortAllTransfers()
  useSession.getState().reset()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const awkward = fc.oneof(
  fc.constantFrom('', '__proto__', '../../x', 'CON', '\u202egpj.exe', '\ud83d', 'x'.repeat(50_000)),
  fc.string({ unit: 'binary' }),
)
const number = fc.oneof(
  fc.constantFrom('10', '4096', '65536'),
  fc.constantFrom('0', '-1', '1.5', '1e300', 'NaN', '9'.repeat(400), String(P2P_MAX_FILE_BYTES + 1)),
)
const body = fc.oneof(
  fc.constantFrom('v=0', '{"candidate":"x","sdpMLineIndex":{}}', 'null').map(encodeBase64Utf8),
  fc.oneof(fc.json(), awkward).map(encodeBase64Utf8),
  awkward,
)
const element = fc
  .record({
    action: fc.constantFrom('offer', 'accept', 'decline', 'cancel', 'rtc-offer', 'rtc-answer', 'rtc-ice', 'toString'),
    id: fc.oneof({ weight: 4, arbitrary: fc.constantFrom(id, id, ` ${id} `, '__proto__') }, awkward),
    more: fc.record(
      { name: awkward, mime: awkward, reason: awkward, size: number, chunk: number },
      { requiredKeys: ['size'] },
    ),
    body,
  })
  .map(({ more, body: text, ...attrs }) =>
    xml('p2p-file', { xmlns: P2P_FILE_NS, ...attrs, ...more }, xml('body', {}, text)),
  )
const elements = fc.array(element, { minLength: 10, maxLength: 10 })

const stages = fc.constantFrom<Partial<P2pTransfer>>(
  { direction: 'out', status: 'offering' },
  { direction: 'out', status: 'transferring', peerFullJid: phone },
  { direction: 'in', status: 'incoming', peerFullJid: phone },
  { direction: 'in', status: 'connecting', peerFullJid: phone },
  { direction: 'in', status: 'done', peerFullJid: phone },
)

function begin(stage: Partial<P2pTransfer>) {
  startAfresh()
  const runtime = testTransfer(stage, new Blob(['0123456789']))
  if (stage.status === 'connecting' || stage.status === 'transferring') runtime.pc = new RTCPeerConnection()
  return runtime
}

async function hears(from: string, said: Element): Promise<void> {
  const signal = parseP2pFileElement(said)
  if (signal) handleP2pFileSignal(from, signal)
  await vi.advanceTimersByTimeAsync(0)
}

test('who is no party to a transfer changes nothing in it', async () => {
  const sender = fc.constantFrom('eve@space.test/x', `eve@space.test/${phone}`, `${room}/boris`, `${boris}/laptop`)
  await fc.assert(
    fc.asyncProperty(stages, sender, elements, async (stage, from, said) => {
      const runtime = begin(stage)
      const before = shownTransfer()
      // The person's other device may answer an offer, and may always refuse.
      const isEntitled = ({ attrs }: Element) =>
        from.startsWith(boris) && (stage.status === 'offering' || attrs.action === 'decline')
      for (const one of said) if (!isEntitled(one)) await hears(from, one)
      expect(shownTransfer()).toBe(before)
      expect([runtime.life.signal.aborted, runtime.pendingIce, runtime.pc?.remoteDescription ?? null]).toEqual([
        false,
        [],
        null,
      ])
      expect([...useTransferStore.getState().transfers.values()].map(({ peerJid }) => peerJid)).not.toContain(room)
    }),
    RUNS,
  )
})

test('whatever the other device signals, no file is taken unasked and none counts as delivered', async () => {
  await fc.assert(
    fc.asyncProperty(stages, elements, async (stage, said) => {
      begin(stage)
      const before = shownTransfer()!
      for (const one of said) await hears(phone, one)
      await vi.advanceTimersByTimeAsync(45_000)
      const after = shownTransfer()!
      expect([before.status, ...(before.status === 'done' ? [] : ['cancelled', 'error'])]).toContain(after.status)
      expect(after).toMatchObject({ fileName: 'a.zip', size: 10, peerJid: boris })
      if (after.status !== before.status) expect(transferRuntimes.has(id)).toBe(false)
      for (const offer of useTransferStore.getState().transfers.values()) {
        expect(offer.error?.length ?? 0).toBeLessThanOrEqual(160)
        if (offer.id === id) continue
        expect(['incoming', 'cancelled']).toContain(offer.status)
        expect(offer.fileName).toMatch(/^[^/\\\u202e]{1,180}$/)
        expect(Number.isInteger(offer.size) && offer.size > 0 && offer.size <= P2P_MAX_FILE_BYTES).toBe(true)
      }
    }),
    RUNS,
  )
})

const frames = fc.array(
  fc.oneof(
    { weight: 4, arbitrary: fc.nat(4).map((length) => new ArrayBuffer(length)) },
    fc
      .record({
        t: fc.constantFrom('ack', 'ack', 'done', 'done', 'error', 'constructor'),
        bytes: fc.oneof(fc.nat(12), fc.double(), fc.jsonValue()),
        message: fc.oneof(awkward, fc.jsonValue()),
      })
      .map((control) => JSON.stringify(control)),
    fc.oneof(fc.json(), awkward),
  ),
  { minLength: 10, maxLength: 10 },
)

/** The other device says all that and leaves. */
async function endsAfter(said: readonly (string | ArrayBuffer)[]): Promise<P2pTransfer> {
  for (const frame of said) {
    channel.hears(frame)
    await vi.advanceTimersByTimeAsync(100)
    expect(transferProgressText(shownTransfer()!)).not.toMatch(/NaN|Infinity|-\d/)
  }
  channel.close()
  await vi.advanceTimersByTimeAsync(5000)
  expect(isTransferFinished(shownTransfer()!)).toBe(true)
  expect(transferRuntimes.size).toBe(0)
  return shownTransfer()!
}

test('whatever comes down the channel, a file is either whole or gone', async () => {
  await fc.assert(
    fc.asyncProperty(frames, fc.integer({ min: 1, max: 16 }), async (said, size) => {
      startAfresh()
      const runtime = testTransfer({ direction: 'in', size })
      let written = 0
      const ends: string[] = []
      runtime.sink = wholeFileSink({
        pathLabel: 'a.zip',
        write: (bytes) => new Promise((resolve) => setTimeout(() => resolve(void (written += bytes.length)), 150)),
        finish: async (bytes) => (ends.push('saved'), { pathLabel: 'a.zip', bytes }),
        abort: async () => void ends.push('gone'),
      })
      receiveFileChunks(runtime, size, channel.real)
      const { status } = await endsAfter([...said, '{"t":"done","bytes":1}'])
      expect(written).toBeLessThanOrEqual(size)
      expect(ends).toEqual([status === 'done' ? 'saved' : 'gone'])
      if (status === 'done') expect(written).toBe(size)
    }),
    RUNS,
  )
})

test('whatever a receiver says, a file that never left is not delivered', async () => {
  await fc.assert(
    fc.asyncProperty(frames, async (said) => {
      begin({ status: 'offering' })
      await hears(phone, xml('p2p-file', { xmlns: P2P_FILE_NS, action: 'accept', id }))
      expect(shownTransfer()!.status).toBe('connecting')
      expect((await endsAfter(said)).status).toBe('error')
    }),
    RUNS,
  )
})
