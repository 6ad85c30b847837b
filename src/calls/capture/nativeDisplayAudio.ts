import { NOT_ISOLATED, soundFailure } from '@/calls/capture/captureErrors'
import { tellCaptureEvent } from '@/calls/capture/captureEvents'
import { shellSoundStops } from '@/calls/capture/captureTracks'
import { DISPLAY_PCM_SAMPLE_RATE, loadPcmProcessor, pcmNode, sendPcm, soundStream } from '@/calls/capture/pcmNode'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { TookTooLong, withTimeout } from '@/core/withTimeout'

const START_LIMIT_MS = 3000
const LOOK_EVERY_MS = 200

const REFUSALS: Record<string, string> = {
  unsupported: NOT_ISOLATED,
  'source-gone': 'Выбранное приложение закрылось или выбор устарел. Обновите список приложений и выберите звук заново.',
}
const refusal = (reason: unknown) =>
  soundFailure(
    typeof reason === 'string' && Object.hasOwn(REFUSALS, reason)
      ? REFUSALS[reason]!
      : 'Не удалось запустить системный звук Windows. Проверьте устройство вывода и повторите показ.',
  )

async function startEngine(context: AudioContext): Promise<void> {
  const engine = Promise.all([context.resume(), loadPcmProcessor(context)])
  await withTimeout(engine, START_LIMIT_MS, 'no audio engine').catch((error: unknown) => {
    throw error instanceof TookTooLong ? soundFailure('Аудиодвижок не запустился. Нажмите показ экрана заново.') : error
  })
}

/** The sound that the desktop shell captures itself, as a track. It ends when `isCurrent` no longer holds. */
export async function startNativeDisplayAudio(
  sourceId: string,
  isolationRequired: boolean,
  isCurrent: () => boolean,
): Promise<MediaStreamTrack> {
  const bridge = platformBridge()
  if (!bridge?.displayAudioStart || !bridge.onDisplayAudioPcm || !bridge.onDisplayAudioEnd)
    throw soundFailure('Для резервного захвата звука обновите приложение Windows.')

  const id = crypto.randomUUID()
  const context = new AudioContext({ sampleRate: DISPLAY_PCM_SAMPLE_RATE })
  const undo: (() => unknown)[] = [() => context.close().catch(() => {})]
  let stopped = false
  const stop = () => {
    if (stopped) return
    stopped = true
    for (const step of undo.reverse()) step()
  }
  const poll = setInterval(() => isCurrent() || stop(), LOOK_EVERY_MS)
  undo.push(() => clearInterval(poll))

  try {
    await startEngine(context)
    if (stopped || !isCurrent()) throw new Error('nobody waits for this sound')

    const node = pcmNode(context)
    const output = soundStream(context, node)
    const [track] = output.stream.getAudioTracks()
    undo.push(() => {
      node.onprocessorerror = null
      node.port.close()
      output.end()
    })
    if (!track) throw refusal(undefined)
    const onEnd = () => {
      if (stopped) return
      stop()
      track.dispatchEvent(new Event('ended'))
    }
    node.onprocessorerror = onEnd
    undo.push(
      bridge.onDisplayAudioPcm((chunk) => {
        if (chunk?.id === id) sendPcm(node, chunk.channel ?? 0, chunk.pcm)
      }),
      bridge.onDisplayAudioEnd((end) => end?.id === id && onEnd()),
      () => void Promise.resolve(bridge.displayAudioStop?.(id)).catch(() => {}),
    )

    const answer = await bridge.displayAudioStart({ id, sourceId })
    if (!answer?.ok || stopped || !isCurrent() || context.state !== 'running') throw refusal(answer?.reason)
    if (answer.route === 'system') {
      if (isolationRequired) throw refusal('unsupported')
      tellCaptureEvent('DISPLAY_AUDIO_SYSTEM_FALLBACK')
    }
    shellSoundStops.set(track, stop)
    undo.push(() => shellSoundStops.delete(track))
    track.addEventListener('ended', stop)
    return track
  } catch (error) {
    stop()
    throw error
  }
}
