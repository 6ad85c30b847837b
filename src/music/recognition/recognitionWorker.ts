import { fingerprintOf, type RecognitionFingerprint } from '@/music/recognition/fingerprint'
import { FingerprintIndex, type RecognitionMatch } from '@/music/recognition/fingerprintIndex'

export type ToRecognition =
  | { kind: 'restore'; id: string; fingerprint: RecognitionFingerprint }
  | { kind: 'remove'; id: string }
  | { kind: 'reference'; id: string; request: number; samples: Float32Array }
  | { kind: 'sample'; request: number; samples: Float32Array }

export type FromRecognition =
  | { kind: 'reference'; request: number; fingerprint: RecognitionFingerprint }
  | { kind: 'sample'; request: number; match: RecognitionMatch | null }
  | { kind: 'error'; request: number }

const index = new FingerprintIndex()

function answerTo(message: ToRecognition): FromRecognition | undefined {
  if (message.kind === 'remove') index.delete(message.id)
  if (message.kind === 'restore') index.set(message.id, message.fingerprint)
  if (!('request' in message)) return undefined
  const { request } = message
  const fingerprint = fingerprintOf(message.samples)
  if (message.kind === 'sample') return { kind: 'sample', request, match: index.match(fingerprint) }
  if (fingerprint.values.length > 0) index.set(message.id, fingerprint)
  return { kind: 'reference', request, fingerprint }
}

addEventListener('message', ({ data }: MessageEvent<ToRecognition>) => {
  try {
    const answer = answerTo(data)
    if (answer) postMessage(answer)
  } catch {
    if ('request' in data) postMessage({ kind: 'error', request: data.request } satisfies FromRecognition)
  }
})
