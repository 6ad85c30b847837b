import type { UploadEntry } from '@/cabins/musicRoomSnapshot'
import { noteTresicDiagnostic } from '@/cabins/tresicDiagnostics'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { fetchMediaBytes } from '@/media/transport/mediaFetch'
import { claimMusic } from '@/music/host/hostProtocol'
import { queueSong } from '@/music/host/memberCommands'
import { rememberDecodedTrack } from '@/music/player/decodedTracks'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinContext } from '@/music/session/cabinContext'
import { nickOf } from '@/music/session/cabinPeople'
import { type CabinMusic, type CabinStay, cabinStay, isCabinOpen, updateStay } from '@/music/session/cabinSession'
import { readSong, uploadSong } from '@/music/uploads/uploadTrack'

const DONE_SHOWN_MS = 30_000

/** What is added belongs to the cabin and its music, and outlives the server connection. */
interface Place {
  stay: CabinStay
  music: CabinMusic
  isWanted: () => boolean
}

/**
 * In a press, since the user wants to hear what he adds. Without a host he becomes it, while his songs are being read:
 * when somebody else is quicker, they go to him.
 */
async function prepare(): Promise<Place> {
  if (!cabinStay()) throw new Error('Сначала войдите в каюту')
  const { stay, music, check } = cabinContext()
  await unlockMusicContext()
  check()
  const { isDj, djPresent } = music.view()
  if (!isDj && !djPresent) claimMusic(music.party).catch(() => {})
  return { stay, music, isWanted: () => isCabinOpen(stay) && stay.music === music }
}

function show({ stay, isWanted }: Place, entry: UploadEntry): void {
  if (!isWanted()) return
  const isKnown = stay.uploads.some(({ id }) => id === entry.id)
  const uploads = isKnown
    ? stay.uploads.map((other) => (other.id === entry.id ? entry : other))
    : [...stay.uploads, entry]
  updateStay(stay, { uploads })
}

function hide({ stay, isWanted }: Place, isOver: (entry: UploadEntry) => boolean): void {
  if (isWanted()) updateStay(stay, { uploads: stay.uploads.filter((entry) => !isOver(entry)) })
}

/** Adds songs of this device, one after the other. One that fails tells why in its entry and stops no other. */
export async function addFiles(files: readonly File[]): Promise<void> {
  await addTo(await prepare(), files)
}

async function addTo(place: Place, files: readonly File[]): Promise<void> {
  const done = new Set<string>()
  for (const file of files) {
    if (!place.isWanted()) return
    const id = await addFile(place, file)
    if (id) done.add(id)
  }
  setTimeout(() => hide(place, ({ id }) => done.has(id)), DONE_SHOWN_MS)
}

/** The id of its entry, unless it failed. */
async function addFile(place: Place, file: File): Promise<string | undefined> {
  const { stay, music, isWanted } = place
  const entry: UploadEntry = { id: makeId('up'), name: file.name, phase: 'decode' }
  let isStored = false
  show(place, entry)
  try {
    const song = await readSong(file, music.room)
    if (!isWanted()) return undefined
    show(place, { ...entry, phase: 'upload' })
    const track = await uploadSong(file, song, nickOf(stay.room), isWanted)
    if (!isWanted()) return undefined
    isStored = true
    if (song.buffer) rememberDecodedTrack(track.id, song.buffer, song.tags, file.size)
    await queueSong(music.party, track)
    if (music.view().isDj) noteTresicDiagnostic(music.room, 'TRESIC_FILE_QUEUED')
    show(place, { ...entry, phase: 'done' })
    return entry.id
  } catch (error) {
    if (!isWanted()) return undefined
    const isUploading = stay.uploads.some(({ id, phase }) => id === entry.id && phase === 'upload')
    if (isUploading && !isStored) noteTresicDiagnostic(music.room, 'TRESIC_FILE_UPLOAD_FAILED')
    log.warn('music', 'add file failed')
    show(place, { ...entry, phase: 'error', error: userErrorText(error) })
    return undefined
  }
}

const TYPES = new Map([
  ['mp3', 'audio/mpeg'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['wav', 'audio/wav'],
  ['flac', 'audio/flac'],
  ['webm', 'audio/webm'],
])

export const audioMimeForName = (name: string): string =>
  TYPES.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? 'application/octet-stream'

/** The last piece of the address, as people would write it. */
export function fileNameOf(url: string): string {
  const piece = url.split('?')[0]!.split('/').at(-1)!
  try {
    return decodeURIComponent(piece) || 'track.mp3'
  } catch {
    return piece // a stray "%" is part of the name
  }
}

/** Adds the sound file behind a link. */
export async function addFromUrl(url: string, name?: string): Promise<void> {
  const place = await prepare()
  const entry: UploadEntry = { id: makeId('up'), name: name || fileNameOf(url), phase: 'decode' }
  show(place, entry)
  try {
    const { buf, mime } = await fetchMediaBytes(url)
    if (!place.isWanted()) return
    const file = new File([buf], entry.name, { type: mime || audioMimeForName(entry.name) })
    hide(place, ({ id }) => id === entry.id) // the file has an entry of its own
    await addTo(place, [file])
  } catch (error) {
    show(place, { ...entry, phase: 'error', error: userErrorText(error) })
  }
}
