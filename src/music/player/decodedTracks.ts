import type { AudioTags, DecodedTrack, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { noteTresicDiagnostic, type TresicDiagnosticCode } from '@/cabins/tresicDiagnostics'
import type { Bytes } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { isMobileShell } from '@/core/platform/detect'
import { signal } from '@/core/signal'
import { downloadAndDecrypt } from '@/media/download/downloadAndDecrypt'
import { isAesgcmUrl } from '@/media/transport/encryptedLink'
import { isAbortError, MediaKeyError } from '@/media/transport/mediaErrors'
import { fetchMediaBytes } from '@/media/transport/mediaFetch'
import { audioLengthMs, LONGEST_TRACK_MS } from '@/music/player/audioLength'
import { mp3LengthMs } from '@/music/player/mp3Length'
import { getMusicContext, musicContextOrNull } from '@/music/player/musicContext'
import { readAudioTags } from '@/music/tags/audioTags'
import { isServiceTrack } from '@/music/wire/trackAddress'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const MUSIC_DECODED_KEEP = 3
/**
 * Of decoded songs. A minute takes 23 MB, the longest song 690: a phone's page doesn't live through two of them. What
 * doesn't fit beside the one that plays comes after it.
 */
const mostBytes = () => (isMobileShell() ? 400 : 1400) * 1_000_000
/** Nine minutes. Whatever is shorter has room while it is read. */
const LARGE_BYTES = 200_000_000
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

interface Failure {
  text: string
  tries: number
  /** Infinity: trying again can't help. */
  retryAt: number
  /** A new connection is worth a try at once. */
  client: unknown
}

/** Songs that can play at once, those on their way, and those that failed. `reset` begins a new record. */
interface Library {
  loaded: Map<string, DecodedTrack>
  /** How much room each song took: its entry in the queue may tell less. */
  sizes: Map<string, number>
  loading: Set<string>
  failures: Map<string, Failure>
}

const emptyLibrary = (): Library => ({ loaded: new Map(), sizes: new Map(), loading: new Set(), failures: new Map() })
let library = emptyLibrary()
/** Never thrown out. */
let needed: readonly (string | undefined)[] = []

const listeners = signal<[id: string]>()

/** Told of each song that came or failed. */
export const onTrack = listeners.subscribe

function tell(id: string): void {
  listeners.tell(id)
}

export const decodedTrack = (id: string): DecodedTrack | undefined => library.loaded.get(id)
export const trackError = (id: string): string | undefined => library.failures.get(id)?.text

function dropCover({ coverUrl }: DecodedTrack): void {
  if (coverUrl) URL.revokeObjectURL(coverUrl)
}

/** The songs that play, or should. */
export function keepTracks(ids: readonly (string | undefined)[]): void {
  needed = ids
  makeRoom()
}

/** In stereo, at the rate that everything is decoded to. */
const bytesFor = (ms: number): number => (ms / 1000) * (musicContextOrNull()?.sampleRate ?? 48_000) * 2 * 4

/** Whether another song has room beside those that are there. One alone always has. */
function fits(coming: number): boolean {
  const { loaded, sizes } = library
  const taken = [...loaded.keys()].reduce((sum, id) => sum + (sizes.get(id) ?? 0), coming)
  return taken <= mostBytes() || loaded.size + (coming > 0 ? 1 : 0) <= 1
}

/** The oldest songs go that nobody needs, until another one fits in. Answers whether it does. */
function makeRoom(coming = 0): boolean {
  const { loaded } = library
  for (const [id, track] of loaded) {
    if (loaded.size <= MUSIC_DECODED_KEEP && fits(coming)) break
    if (needed.includes(id)) continue
    dropCover(track)
    loaded.delete(id)
  }
  return fits(coming)
}

function coverUrlOf({ cover }: AudioTags): string | undefined {
  try {
    return cover && URL.createObjectURL(new Blob([cover.data], { type: cover.mime }))
  } catch {
    return undefined
  }
}

/** Whoever uploads a song has it decoded already. */
export function rememberDecodedTrack(id: string, buffer: AudioBuffer, tags: AudioTags, bytes: number): DecodedTrack {
  const known = library.loaded.get(id)
  if (known) return known
  const coverUrl = coverUrlOf(tags)
  const track: DecodedTrack = { id, buffer, tags, bytes, ...(coverUrl && { coverUrl }) }
  library.loaded.set(id, track)
  library.sizes.set(id, buffer.length * buffer.numberOfChannels * 4)
  library.failures.delete(id)
  makeRoom()
  return track
}

interface LoadOptions {
  /** It must play now. */
  priority?: boolean
}

/**
 * Fetches and decodes a song, unless it is there, on its way, or failed just now or for good. One that needn't play yet
 * waits until there is room. Never fails.
 */
export function loadTrack(track: MusicTrack, room: string, { priority = false }: LoadOptions = {}): void {
  const { loaded, loading, failures, sizes } = library
  const { id, durationMs } = track
  const failure = failures.get(id)
  const mustWait = failure && Date.now() < failure.retryAt
  const isNewLine = failure && Number.isFinite(failure.retryAt) && failure.client !== getXmpp()
  if (isServiceTrack(track) || loaded.has(id) || loading.has(id) || (mustWait && !isNewLine)) return
  if (!makeRoom(sizes.get(id) ?? bytesFor(durationMs)) && !priority) return
  loading.add(id)
  void load(library, track, room, priority)
}

const fetchTrack = async (url: string, priority: boolean): Promise<Bytes> =>
  isAesgcmUrl(url) ? downloadAndDecrypt(url, { priority }, (plain) => plain) : (await fetchMediaBytes(url)).buf

async function load(
  mine: Library,
  { id, url, durationMs }: MusicTrack,
  room: string,
  priority: boolean,
): Promise<void> {
  let bytes: Bytes | undefined
  try {
    checkLength(durationMs)
    bytes = await fetchTrack(url, priority)
    if (mine !== library) return
    const { length } = bytes
    const sound = await readSound(bytes, needed.includes(id)) // by now it may have to play
    if (mine !== library) return
    if (sound.buffer) rememberDecodedTrack(id, sound.buffer, sound.tags, length)
    else mine.sizes.set(id, bytesFor(sound.durationMs))
  } catch (error) {
    if (mine === library && !isAbortError(error)) noteFailure(id, room, error, bytes !== undefined)
  } finally {
    mine.loading.delete(id)
    if (mine === library) tell(id)
  }
}

/** Longer than a page can hold. */
export class TrackTooLongError extends Error {
  override readonly name = 'TrackTooLongError'
  constructor() {
    super('Трек длиннее 30 минут')
  }
}

function checkLength(ms: number): number {
  if (ms > LONGEST_TRACK_MS) throw new TrackTooLongError()
  return ms
}

export interface ReadSong {
  durationMs: number
  tags: AudioTags
  /** None of a long song without room: that is decoded when it plays. */
  buffer?: AudioBuffer
}

/** Takes the bytes over. Rejects for whatever isn't sound, or lasts too long. */
export async function readSound(bytes: Bytes, isNeededNow = false): Promise<ReadSong> {
  const toldMs = checkLength(Math.max(mp3LengthMs(bytes), await audioLengthMs(new Blob([bytes]))))
  const tags = readAudioTags(bytes)
  const size = bytesFor(toldMs)
  if (isNeededNow) makeRoom(size)
  else if (size > LARGE_BYTES && !fits(size)) return { durationMs: toldMs, tags }
  const buffer = await getMusicContext().decodeAudioData(bytes.buffer)
  return { durationMs: checkLength(buffer.duration * 1000), tags, buffer } // a header may lie
}

function describe(error: unknown, isFetched: boolean): [code: TresicDiagnosticCode, text: string, isFinal: boolean] {
  if (error instanceof TrackTooLongError) return ['TRESIC_FILE_DECODE_FAILED', error.message, true]
  if (isFetched) {
    const text = musicContextOrNull() ? 'формат звука не поддерживается' : errorText(error)
    return ['TRESIC_FILE_DECODE_FAILED', text, true]
  }
  if (error instanceof MediaKeyError) return ['TRESIC_FILE_DECRYPT_FAILED', 'файл не расшифровался', true]
  return ['TRESIC_FILE_DOWNLOAD_FAILED', 'файл не скачался', false]
}

function noteFailure(id: string, room: string, error: unknown, isFetched: boolean): void {
  const [code, text, isFinal] = describe(error, isFetched)
  const tries = (library.failures.get(id)?.tries ?? 0) + 1
  const delay = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** (tries - 1))
  const retryAt = isFinal ? Infinity : Date.now() + delay
  library.failures.set(id, { text, tries, retryAt, client: getXmpp() })
  log.warn('music', 'track load failed', { code })
  noteTresicDiagnostic(room, code)
}

/** The cabin closes: what is still on its way is dropped when it comes. */
export function forgetTracks(): void {
  for (const track of library.loaded.values()) dropCover(track)
  library = emptyLibrary()
  needed = []
}
