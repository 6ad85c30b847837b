/**
 * Chooses the container and codecs for a recording: a list is walked in order and the first entry
 * that MediaRecorder accepts wins. The mime and file extension travel together, so the name of the
 * file can match what was recorded.
 */
interface RecorderFormat {
  /** Empty when the recorder shall choose. */
  mime: string
  ext: string
}

/** Its camera or microphone ended by itself. */
export const RECORDING_BROKE = 'Запись прервалась. Нажмите «Отправить» – уйдёт то, что успело записаться.'

/**
 * Order is preference. The bare container stands after its entries with codecs, since matching it
 * earlier would leave the codecs to the browser.
 */
const VIDEO_FORMATS: readonly RecorderFormat[] = [
  { mime: 'video/webm;codecs=vp8,opus', ext: 'webm' },
  { mime: 'video/webm;codecs=vp9,opus', ext: 'webm' },
  { mime: 'video/webm', ext: 'webm' },
  { mime: 'video/mp4;codecs=avc1.42E01E,mp4a.40.2', ext: 'mp4' },
  { mime: 'video/mp4', ext: 'mp4' },
]
const VOICE_FORMATS: readonly RecorderFormat[] = [
  { mime: 'audio/webm;codecs=opus', ext: 'webm' },
  { mime: 'audio/webm', ext: 'webm' },
  { mime: 'audio/mp4;codecs=mp4a.40.2', ext: 'm4a' },
  { mime: 'audio/mp4', ext: 'm4a' },
  { mime: 'audio/aac', ext: 'aac' },
]

/** The first format that this device records. */
function pickRecorderMime(formats: readonly RecorderFormat[]): RecorderFormat {
  const supported = (format: RecorderFormat) => MediaRecorder.isTypeSupported(format.mime)
  // The typeof test runs before the search, because isTypeSupported would throw where
  // MediaRecorder is missing.
  return (typeof MediaRecorder === 'function' && formats.find(supported)) || { mime: '', ext: 'bin' }
}

export const pickVideoRecorderMime = (): RecorderFormat => pickRecorderMime(VIDEO_FORMATS)
export const pickVoiceRecorderMime = (): RecorderFormat => pickRecorderMime(VOICE_FORMATS)
