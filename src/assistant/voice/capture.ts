import processorUrl from '@/assistant/voice/captureProcessor?worker&url'
import { VOICE_CHUNK_SAMPLES, VOICE_SAMPLE_RATE } from '@/assistant/voice/resample'
import { isAndroidPage } from '@/calls/devices/mediaDevices'
import { useSettings } from '@/core/settings/settingsStore'

const MIC_START_TIMEOUT_MS = 8000

const failure = (name: string, text: string) => new DOMException(text, name)

export const canCaptureVoice = (): boolean =>
  typeof AudioContext === 'function' &&
  typeof AudioWorkletNode === 'function' &&
  typeof globalThis.navigator?.mediaDevices?.getUserMedia === 'function'

function createVoiceAudioContext(): AudioContext {
  try {
    return new AudioContext({ latencyHint: 'interactive', sampleRate: VOICE_SAMPLE_RATE })
  } catch {
    return new AudioContext({ latencyHint: 'interactive' }) // the processor brings it to the rate
  }
}

/** The microphone that the user chose, by its id alone: to learn the devices' names one may have to open the camera. */
function microphoneConstraints(): MediaTrackConstraints {
  const chosen = isAndroidPage() ? '' : useSettings.getState().audioInputId
  return {
    channelCount: { ideal: 1 },
    sampleRate: { ideal: VOICE_SAMPLE_RATE },
    echoCancellation: true,
    noiseSuppression: true,
    autoGainControl: true,
    ...(chosen && chosen !== 'default' && { deviceId: { ideal: chosen } }),
  }
}

/**
 * Opens the microphone and gives `onFrame` 200 ms of it at a time. The answer ends that; `onEnd` is called when it ends
 * by itself. Whatever goes wrong, no microphone stays open.
 */
export async function startVoiceCapture(
  signal: AbortSignal,
  onFrame: (samples: Float32Array<ArrayBuffer>) => void,
  onEnd: () => void,
): Promise<() => void> {
  signal.throwIfAborted()
  if (!canCaptureVoice()) throw failure('NotSupportedError', 'Здесь голосовой режим ТРЕ недоступен.')
  const context = createVoiceAudioContext()
  const closing = new AbortController()
  let started = false
  let failStart!: (error: unknown) => void
  const failed = new Promise<never>((_, reject) => (failStart = reject))
  failed.catch(() => {}) // it may come when nobody waits any more

  const close = () => closing.abort()
  closing.signal.addEventListener('abort', () => {
    if (context.state !== 'closed') context.close().catch(() => {})
  })
  /** The microphone is gone, whoever took it. */
  const end = () => {
    if (closing.signal.aborted) return
    close()
    if (started) onEnd()
    else failStart(failure('NotReadableError', 'Микрофон ТРЕ отключился.'))
  }
  const cancel = () => {
    close()
    failStart(signal.reason)
  }
  const whileOpen = { signal: closing.signal }
  signal.addEventListener('abort', cancel, whileOpen)
  const onContextState = () => {
    if (context.state === 'closed' || (started && context.state !== 'running')) end()
  }
  context.addEventListener('statechange', onContextState, whileOpen)

  /** Granted after everything was closed, it is given back at once. */
  async function openMicrophone(): Promise<MediaStream> {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints() })
    const stopTracks = () => {
      for (const track of stream.getTracks()) track.stop()
    }
    if (closing.signal.aborted) {
      stopTracks()
      signal.throwIfAborted()
      throw failure('AbortError', 'Микрофон ТРЕ отключился.')
    }
    closing.signal.addEventListener('abort', stopTracks)
    for (const track of stream.getAudioTracks()) track.addEventListener('ended', end, whileOpen)
    return stream
  }

  try {
    if (!context.audioWorklet) throw failure('NotSupportedError', 'Здесь голосовой режим ТРЕ недоступен.')
    const resumed = context.resume()
    resumed.catch(() => {})
    const stream = await Promise.race([openMicrophone(), failed])
    if (!stream.getAudioTracks().some(({ readyState }) => readyState === 'live'))
      throw failure('NotReadableError', 'Микрофон не передал звук.')

    const timer = setTimeout(end, MIC_START_TIMEOUT_MS)
    try {
      await Promise.race([Promise.all([resumed, context.audioWorklet.addModule(processorUrl)]), failed])
    } finally {
      clearTimeout(timer)
    }
    signal.throwIfAborted()
    if (closing.signal.aborted || context.state !== 'running')
      throw failure('NotReadableError', 'Не удалось запустить микрофон ТРЕ.')

    const source = context.createMediaStreamSource(stream)
    const processor = new AudioWorkletNode(context, 'tre-voice-capture', {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      channelCount: 1,
      channelCountMode: 'explicit',
    })
    processor.addEventListener('processorerror', end, whileOpen)
    processor.port.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (closing.signal.aborted || !(data instanceof Float32Array) || data.length !== VOICE_CHUNK_SAMPLES) return
      try {
        onFrame(data as Float32Array<ArrayBuffer>)
      } catch {
        end()
      }
      if (!closing.signal.aborted) processor.port.postMessage('received')
    }
    closing.signal.addEventListener('abort', () => {
      source.disconnect()
      processor.port.onmessage = null
      processor.port.close()
      processor.disconnect()
    })
    source.connect(processor).connect(context.destination)
    started = true
    return close
  } catch (error) {
    close()
    throw error
  }
}
