import type { AudioTags, DecodedTrack, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { noteTresicDiagnostic, type TresicDiagnosticCode } from '@/cabins/tresicDiagnostics'
import type { Bytes } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { signal } from '@/core/signal'
import { downloadAndDecrypt } from '@/media/download/downloadAndDecrypt'
import { isAesgcmUrl } from '@/media/transport/encryptedLink'
import { isAbortError, MediaKeyError } from '@/media/transport/mediaErrors'
import { fetchMediaBytes } from '@/media/transport/mediaFetch'
import { audioLengthMs, LONGEST_TRACK_MS } from '@/music/player/audioLength'
import { getMusicContext, musicContextOrNull } from '@/music/player/musicContext'
import { readAudioTags } from '@/music/tags/audioTags'
import { isServiceTrack } from '@/music/wire/trackAddress'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** A decoded song takes some 20 MB a minute. */
const MUSIC_DECODED_KEEP = 3
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

interface Failure {
  text: string
  tries: number
  /** Infinity: trying again can't help. */
  retryAt: number
  /** A new line is worth a try at once. */
  client: unknown
}

/** Songs that can play at once, those on their way, and those that failed. `reset` begins a new record. */
interface Library {
  loaded: Map<string, DecodedTrack>
  loading: Set<string>
  failures: Map<string, Failure>
}

const emptyLibrary = (): Library => ({ loaded: new Map(), loading: new Set(), failures: new Map() })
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

/** The oldest songs go that nobody needs. */
function makeRoom(): void {
  const { loaded } = library
  for (const [id, track] of loaded) {
    if (loaded.size <= MUSIC_DECODED_KEEP) return
    if (needed.includes(id)) continue
    dropCover(track)
    loaded.delete(id)
  }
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
  library.failures.delete(id)
  makeRoom()
  return track
}

interface LoadOptions {
  /** It must play now. */
  priority?: boolean
}

/** Fetches and decodes a song, unless it is there, on its way, or failed just now or for good. Never fails. */
export function loadTrack(track: MusicTrack, room: string, { priority = false }: LoadOptions = {}): void {
  const { loaded, loading, failures } = library
  const { id } = track
  const failure = failures.get(id)
  const mustWait = failure && Date.now() < failure.retryAt
  const isNewLine = failure && Number.isFinite(failure.retryAt) && failure.client !== getXmpp()
  if (isServiceTrack(track) || loaded.has(id) || loading.has(id) || (mustWait && !isNewLine)) return
  loading.add(id)
  void load(library, track, room, priority)
}

const fetchTrack = async (url: string, priority: boolean): Promise<Bytes> =>
  isAesgcmUrl(url) ? downloadAndDecrypt(url, { priority }, (plain) => plain) : (await fetchMediaBytes(url)).buf

async function load(mine: Library, { id, url }: MusicTrack, room: string, priority: boolean): Promise<void> {
  let bytes: Bytes | undefined
  try {
    bytes = await fetchTrack(url, priority)
    if (mine !== library) return
    const { length } = bytes
    const { buffer, tags } = await decodeAudio(bytes)
    if (mine !== library) return
    rememberDecodedTrack(id, buffer, tags, length)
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

/** Takes the bytes over. Rejects for whatever isn't sound, or lasts too long. */
export async function decodeAudio(bytes: Bytes): Promise<{ buffer: AudioBuffer; tags: AudioTags }> {
  const context = getMusicContext()
  if ((await audioLengthMs(new Blob([bytes]))) > LONGEST_TRACK_MS) throw new TrackTooLongError()
  const tags = readAudioTags(bytes)
  return { buffer: await context.decodeAudioData(bytes.buffer), tags }
}

function describe(error: unknown, isFetched: boolean): [code: TresicDiagnosticCode, text: string, isFinal: boolean] {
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
