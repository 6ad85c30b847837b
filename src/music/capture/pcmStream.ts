import { DISPLAY_PCM_SAMPLE_RATE, loadPcmProcessor, pcmNode, sendPcm, soundStream } from '@/calls/capture/pcmNode'
import { withTimeout } from '@/core/withTimeout'
import type { PcmSource } from '@/music/capture/appSources'
import { captureErrorFor } from '@/music/capture/captureErrors'
import { framesOf, isAudible } from '@/music/capture/pcmPieces'

const ENGINE_WITHIN_MS = 3000
const SOUND_WITHIN_MS = 3000

export interface CaptureStream {
  /** With one track, of sound. */
  stream: MediaStream
  stop(): void
}

/** Plays the pieces of a source into a stream. Rejects with what the user should read; then nothing stays open. */
export async function openPcmCaptureStream(
  source: PcmSource,
  signal: AbortSignal,
  onEnded: () => void,
  onFirstSound: () => void,
): Promise<CaptureStream> {
  if (signal.aborted) throw captureErrorFor('cancelled')
  const context = new AudioContext({ sampleRate: DISPLAY_PCM_SAMPLE_RATE })
  const undo: (() => void)[] = [() => void context.close().catch(() => {})]
  let isOver = false
  let giveUp = (_error: Error) => {}
  const over = new Promise<never>((_, reject) => (giveUp = reject))
  over.catch(() => {}) // nobody may wait for it any more
  const stop = () => {
    if (isOver) return
    isOver = true
    giveUp(captureErrorFor('cancelled'))
    signal.removeEventListener('abort', stop)
    for (const step of undo.toReversed()) step()
  }
  const fail = () => {
    if (isOver) return
    giveUp(captureErrorFor('failed'))
    stop()
    onEnded()
  }
  signal.addEventListener('abort', stop)

  try {
    const engine = Promise.all([context.resume(), loadPcmProcessor(context)])
    await withTimeout(Promise.race([engine, over]), ENGINE_WITHIN_MS, 'Аудиодвижок не запустился')

    const node = pcmNode(context)
    node.onprocessorerror = fail
    const output = soundStream(context, node)
    undo.push(() => {
      node.onprocessorerror = null
      node.port.close()
      output.end()
    })

    let heard = false
    let onFirstPiece = () => {}
    const firstPiece = new Promise<void>((resolve) => (onFirstPiece = resolve))
    const takePcm = (pcm: unknown) => {
      const frames = framesOf(pcm)
      if (isOver || !frames) return
      if (!heard && isAudible(frames)) {
        heard = true
        onFirstSound()
      }
      sendPcm(node, 0, frames)
      onFirstPiece()
    }
    undo.push(() => source.stop())
    const answer = await Promise.race([source.open(takePcm, fail, signal), over])
    if (answer?.ok !== true) throw captureErrorFor(answer?.reason)
    const text = 'От приложения пока нет аудиоданных. Включите в нём звук и повторите'
    await withTimeout(Promise.race([firstPiece, over]), SOUND_WITHIN_MS, text)
    return { stream: output.stream, stop }
  } catch (error) {
    stop()
    throw error
  }
}
