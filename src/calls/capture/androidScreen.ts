/*
 * Turns the Android plugin's capture into a media stream. Encoded pictures are read piece by
 * piece, decoded and drawn to a canvas whose track is the video; sound goes through a queue into
 * an audio node. Everything that must be ended later is put on one list, and a single finishing
 * function runs it, whether the start fails, the system ends the capture or a track is stopped by
 * its owner. The stream is handed out only after the first picture, and with sound only once the
 * audio context runs.
 */
import { avcCodecFromSps } from '@/calls/capture/avcCodec'
import { type DisplayCaptureCode, DisplayCaptureError } from '@/calls/capture/captureErrors'
import { androidCaptureAudioAvailable, androidScreenCaptureAvailable } from '@/calls/capture/captureSupport'
import { androidCaptureStops } from '@/calls/capture/captureTracks'
import { DisplayPcmQueue } from '@/calls/capture/DisplayPcmQueue'
import { soundStream } from '@/calls/capture/pcmNode'
import { fromBase64 } from '@/core/bytes'
import type { DisplaySource } from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import type { DisplayCaptureOptions } from '@/core/ports'

const ANDROID_DISPLAY_SOURCE_ID = 'android:display:default'
/**
 * The sound queue's limit of 7200 frames amounts to 150 ms only at this rate.
 */
const SAMPLE_RATE = 48_000
const FIRST_FRAME_WITHIN_MS = 6000
const LOOK_EVERY_MS = 200
/** A decoder that is further behind starts anew at the next whole picture. */
const MAX_WAITING_FRAMES = 4

/**
 * Comes over the native bridge, so nothing is assumed of the types: each field is checked where it
 * is used.
 */
interface Piece {
  ended?: unknown
  pcm?: unknown
  video?: unknown
  timestamp?: unknown
  key?: unknown
}

interface ScreenCapturePlugin {
  info(): Promise<{ supported?: unknown } | null>
  start(capture: {
    id: string
    sourceId: string
    height: number
    frameRate: number
    audio: boolean
  }): Promise<{ ok?: unknown; reason?: unknown } | null>
  read(capture: { id: string }): Promise<Piece | null>
  stop(capture: { id: string }): Promise<unknown>
  addListener(event: 'ended', listener: (end: { id?: unknown; reason?: unknown } | null) => void): unknown
}

/**
 * Each value holds the two arguments of the error, found by the reason that the plugin or this
 * code gives.
 */
const REASONS: Record<string, readonly [DisplayCaptureCode, string]> = {
  unsupported: ['DISPLAY_CAPTURE_FAILED', 'Этот Android или WebView не поддерживает показ экрана'],
  cancelled: ['DISPLAY_CANCELLED', 'Показ экрана отменён'],
  'audio-permission': ['DISPLAY_AUDIO_START_FAILED', 'Для передачи звука экрана разрешите запись звука в Android'],
  'audio-unavailable': [
    'DISPLAY_AUDIO_START_FAILED',
    'Android не смог захватить звук устройства. Можно начать показ без звука',
  ],
  'source-gone': ['DISPLAY_SOURCE_GONE', 'Экран больше недоступен. Выберите его заново'],
  busy: ['DISPLAY_CAPTURE_FAILED', 'Захват экрана уже запущен'],
  'no-frame': ['DISPLAY_CAPTURE_FAILED', 'Android не передал изображение с экрана. Повторите показ.'],
}

function androidCaptureError(reason?: unknown): DisplayCaptureError {
  // Only own keys count, so a reason such as "toString" gets the general error and not an
  // inherited function.
  const known = typeof reason === 'string' && Object.hasOwn(REASONS, reason) ? REASONS[reason] : undefined
  return new DisplayCaptureError(
    ...(known ?? ['DISPLAY_CAPTURE_FAILED', 'Не удалось запустить показ экрана на Android']),
  )
}

/** The phone's one screen. */
export async function androidDisplaySources(): Promise<DisplaySource[]> {
  const plugin = nativePlugin<ScreenCapturePlugin>('ScreenCapture')
  if (!plugin || !androidScreenCaptureAvailable() || (await plugin.info())?.supported !== true) return []
  return [{ id: ANDROID_DISPLAY_SOURCE_ID, name: 'Экран телефона', kind: 'screen', thumbnail: '', appIcon: null }]
}

/** The phone's sound as a track: the app hands it over in pieces. */
function playPieces(queue: DisplayPcmQueue) {
  const context = new AudioContext({ sampleRate: SAMPLE_RATE })
  // No input and two output channels. Each call wants 2048 frames, about 43 ms at 48000 a second.
  const node = context.createScriptProcessor(2048, 0, 2)
  node.onaudioprocess = ({ outputBuffer }) => queue.pull(outputBuffer.getChannelData(0), outputBuffer.getChannelData(1))
  const output = soundStream(context, node)
  return {
    track: output.stream.getAudioTracks()[0],
    running: context.resume().catch(() => Promise.reject(androidCaptureError('audio-unavailable'))),
    stop() {
      // Taken off first, so the queue isn't pulled from while the output is being ended.
      node.onaudioprocess = null
      output.end()
      void context.close().catch(() => {})
    },
  }
}

type CanvasTrack = MediaStreamTrack & { requestFrame?: () => void }

/** Draws the phone's frames; `drawn` runs after each. */
function frameCanvas(frameRate: number) {
  const canvas = document.createElement('canvas')
  const pen = canvas.getContext('2d', { alpha: false })
  const onRequest = 'CanvasCaptureMediaStreamTrack' in window
  // With rate 0 the track takes a picture only when asked, that is after each drawing; elsewhere
  // the canvas is sampled at the given rate.
  const stream = pen && canvas.captureStream(onRequest ? 0 : frameRate)
  const track = stream?.getVideoTracks()[0] as CanvasTrack | undefined
  if (!pen || !stream || !track) throw androidCaptureError('unsupported')
  return {
    stream,
    track,
    draw(frame: VideoFrame) {
      const { displayWidth: width, displayHeight: height } = frame
      // Setting a canvas's size clears it, so it happens only on a change, as when 1080×1920 turns
      // into 1920×1080.
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
      pen.drawImage(frame, 0, 0)
      track.requestFrame?.()
    },
  }
}

/** Feeds the decoder; frames before the first whole picture can't be drawn. */
function decodePiece(decoder: VideoDecoder, { video, timestamp, key }: Piece): void {
  if (typeof video !== 'string' || typeof timestamp !== 'number') return
  // With 5 frames waiting the reset drops them and leaves the decoder unconfigured. Pieces are
  // then skipped until a key one, which may be this very piece.
  if (decoder.decodeQueueSize > MAX_WAITING_FRAMES) decoder.reset()
  if (decoder.state === 'unconfigured' && key !== true) return
  const data = fromBase64(video)
  // Looked for only while unconfigured. If the key piece yields no codec, the decoder stays as it
  // is and the piece is dropped.
  const codec = decoder.state === 'unconfigured' && avcCodecFromSps(data)
  if (codec) decoder.configure({ codec, optimizeForLatency: true })
  if (decoder.state === 'configured')
    decoder.decode(new EncodedVideoChunk({ type: key === true ? 'key' : 'delta', timestamp, data }))
}

/** The phone's screen as a stream. `isCurrent`: the capture ends when it no longer holds. */
export async function startAndroidScreenCapture(
  { audio, frameRate, height = 1080, sourceId = ANDROID_DISPLAY_SOURCE_ID }: DisplayCaptureOptions,
  isCurrent: () => boolean,
): Promise<MediaStream> {
  const plugin = nativePlugin<ScreenCapturePlugin>('ScreenCapture')
  if (!plugin || !(audio ? androidCaptureAudioAvailable() : androidScreenCaptureAvailable()))
    throw androidCaptureError('unsupported')
  if (!isCurrent()) throw androidCaptureError('cancelled')

  const id = crypto.randomUUID()
  const picture = frameCanvas(frameRate)
  const { stream, track } = picture
  // Run in the order they were added, and only once.
  const undo: (() => unknown)[] = []
  let finished = false
  let started = false
  let fail = (_error: DisplayCaptureError) => {}
  // Rejects when the capture ends before it has started, so that waiting for the plugin or the
  // first picture is cut short.
  const failed = new Promise<never>((_, reject) => (fail = reject))
  failed.catch(() => {}) // after the start nobody waits for it
  // Only the first call counts, so its error is the one that is told.
  const finish = (error?: DisplayCaptureError) => {
    if (finished) return
    finished = true
    for (const step of undo) step()
    void plugin.stop({ id }).catch(() => {})
    for (const part of stream.getTracks()) {
      androidCaptureStops.delete(part)
      part.stop()
    }
    // Stopping a track in code fires no event of its own. After the start an end with an error is
    // therefore announced on the video track, while one without an error, asked for by the owner,
    // stays silent.
    if (!started) fail(error ?? androidCaptureError('cancelled'))
    else if (error) track.dispatchEvent(new Event('ended'))
  }
  // Repeated after the waits of the start, since the capture may have ended or been given up
  // meanwhile.
  const check = () => {
    if (finished || !isCurrent()) throw androidCaptureError('cancelled')
  }

  try {
    const queue = new DisplayPcmQueue()
    const sound = audio ? playPieces(queue) : undefined
    if (sound) undo.push(() => sound.stop())
    if (sound && !sound.track) throw androidCaptureError('audio-unavailable')
    if (sound?.track) stream.addTrack(sound.track)

    let hasFrame = false
    let onFrame = () => {}
    const firstFrame = new Promise<void>((resolve) => (onFrame = resolve))
    const decoder = new VideoDecoder({
      output(frame) {
        try {
          if (finished) return
          picture.draw(frame)
          hasFrame = true
          onFrame()
        } catch {
          finish(androidCaptureError())
        } finally {
          // Needed on every path: frames left open hold the decoder's memory and can stall it.
          frame.close()
        }
      },
      error: () => finish(androidCaptureError()),
    })
    // An error may have closed the decoder already, and closing it twice throws.
    undo.push(() => decoder.state !== 'closed' && decoder.close())
    // Nothing announces that the capture is no longer wanted, so it is looked up, also after the
    // start.
    const poll = setInterval(() => isCurrent() || finish(androidCaptureError('cancelled')), LOOK_EVERY_MS)
    undo.push(() => clearInterval(poll))

    // Listens before the plugin is started, so an early end isn't missed. The id keeps out the end
    // of another capture.
    const handle = (await plugin.addListener('ended', (end) => {
      if (end?.id === id) finish(androidCaptureError(end.reason))
    })) as { remove?: () => unknown } | undefined
    const unlisten = () => void handle?.remove?.()
    // If the capture finished during the wait, the list has run already and a step added now would
    // never be called.
    if (finished) unlisten()
    else undo.push(unlisten)
    check()

    const request = { id, sourceId, height, frameRate, audio }
    const answer = await Promise.race([plugin.start(request), failed])
    check()
    if (answer?.ok !== true) throw androidCaptureError(answer?.reason)

    // Goes on after the stream is returned, one piece at a time, until the capture finishes. A
    // missing piece counts as its end.
    const readPieces = async () => {
      while (!finished) {
        const piece = await plugin.read({ id })
        if (finished) return
        if (!piece || piece.ended === true) return finish(androidCaptureError('cancelled'))
        if (typeof piece.pcm === 'string' && audio) queue.push(fromBase64(piece.pcm))
        decodePiece(decoder, piece)
      }
    }
    // With a picture at 2 s and audio still not running at 6 s, the sound is to blame; without a
    // picture, the picture is.
    const late = () => finish(androidCaptureError(hasFrame ? 'audio-unavailable' : 'no-frame'))
    const deadline = setTimeout(late, FIRST_FRAME_WITHIN_MS)
    undo.push(() => clearTimeout(deadline))
    // Not awaited: the first picture awaited below comes out of this loop.
    readPieces().catch(() => finish(androidCaptureError()))
    await Promise.race([Promise.all([firstFrame, sound?.running]), failed])
    check()
    // Left running, it would end a working capture after 6 s.
    clearTimeout(deadline)
    started = true
    for (const part of stream.getTracks()) androidCaptureStops.set(part, () => finish())
    return stream
  } catch (error) {
    // Cleans up after a failure from any step above; if the capture has finished by itself, this
    // does nothing.
    finish()
    throw error
  }
}
