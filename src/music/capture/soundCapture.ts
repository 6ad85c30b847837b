import { setTresicSourceStop, isTresicSource, stopTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { noteTresicDiagnostic } from '@/cabins/tresicDiagnostics'
import { detectPlatform } from '@/core/platform/detect'
import { androidAppSoundSource, canCaptureAppSound, desktopAppSoundSource } from '@/music/capture/appSources'
import { captureErrorFor } from '@/music/capture/captureErrors'
import { type CaptureStream, openPcmCaptureStream } from '@/music/capture/pcmStream'
import { captureTabAudio } from '@/music/capture/tabSound'

const LOOK_EVERY_MS = 200

type Opener = (signal: AbortSignal, onEnded: () => void) => Promise<CaptureStream>

interface CaptureSession {
  /** Settles when nobody gets the sound any more. */
  stop(): Promise<void>
}

let activeCaptureSession: CaptureSession | null = null

interface CaptureWishes {
  /** Short news for the user. */
  onNotice: (text: string) => void
  /** The cabin. */
  room: string
  /** Whether he runs the music there, still. */
  mayHost: () => boolean
}

/** Sends a sound into the cabin; resolves once it is on its way. Rejects with what the user should read. */
async function runCaptureSession(open: Opener, { onNotice, room, mayHost }: CaptureWishes): Promise<void> {
  if (activeCaptureSession || isTresicSource()) throw captureErrorFor('busy')
  const isInVoice = roomCallManager.computerSoundGuard(room)
  if (!isInVoice()) throw new Error('Сначала войдите в голос этой каюты')
  if (!mayHost()) throw new Error('Попросите управление TREsic')
  noteTresicDiagnostic(room, 'TRESIC_APP_REQUESTED')

  const abort = new AbortController()
  let opened: CaptureStream | undefined
  let stopped: Promise<void> | undefined
  const isAlive = () => activeCaptureSession === session && isInVoice() && mayHost() && !abort.signal.aborted
  const timer = setInterval(() => {
    if (activeCaptureSession === session && !isAlive()) void stopSoundCapture()
  }, LOOK_EVERY_MS)
  const session: CaptureSession = {
    stop: () =>
      (stopped ??= (() => {
        abort.abort()
        clearInterval(timer)
        opened?.stop()
        if (activeCaptureSession === session) activeCaptureSession = null
        return opened ? roomCallManager.clearComputerSound(opened.stream) : Promise.resolve()
      })()),
  }
  activeCaptureSession = session
  setTresicSourceStop(() => session.stop())

  const onEnded = () => {
    if (!isAlive()) return
    noteTresicDiagnostic(room, 'TRESIC_CAPTURE_ENDED')
    const wasSending = isTresicSource()
    void stopSoundCapture()
    if (wasSending) onNotice('Передача звука прервалась')
  }
  try {
    opened = await open(abort.signal, onEnded)
    if (!isAlive()) throw captureErrorFor('cancelled')
    noteTresicDiagnostic(room, 'TRESIC_CAPTURE_READY')
    const isDelivered = await roomCallManager.setComputerSound(opened.stream, isAlive)
    if (!isDelivered || !isAlive()) throw new Error('Не удалось передать звук в каюту')
  } catch (error) {
    if (isAlive()) noteTresicDiagnostic(room, 'TRESIC_CAPTURE_FAILED')
    if (activeCaptureSession === session) stopTresicSource()
    opened?.stop()
    await session.stop()
    throw error
  }
}

/** Ends what is being sent, and settles once nobody gets it any more. */
export async function stopSoundCapture(): Promise<void> {
  const session = activeCaptureSession
  stopTresicSource()
  await session?.stop()
}

/** The sound of one program of this device. */
export const startAppSoundCapture = (token: string, wishes: CaptureWishes): Promise<void> =>
  runCaptureSession(async (signal, onEnded) => {
    if (!canCaptureAppSound()) throw captureErrorFor('unsupported')
    const source = detectPlatform() === 'android' ? androidAppSoundSource : desktopAppSoundSource
    const onFirstSound = () => noteTresicDiagnostic(wishes.room, 'TRESIC_CAPTURE_SIGNAL')
    return openPcmCaptureStream(source(crypto.randomUUID(), token), signal, onEnded, onFirstSound)
  }, wishes)

export const startTabSoundCapture = (wishes: CaptureWishes): Promise<void> => runCaptureSession(captureTabAudio, wishes)
