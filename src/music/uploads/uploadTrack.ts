import type { MusicTrack } from '@/cabins/musicRoomSnapshot'
import { noteTresicDiagnostic } from '@/cabins/tresicDiagnostics'
import { makeId } from '@/core/ids'
import { useSession } from '@/core/session/sessionStore'
import { whenOnline } from '@/core/session/whenOnline'
import { wait } from '@/core/wait'
import { MAX_ENCRYPTED_FILE_BYTES, prepareEncryptedUpload } from '@/media/transport/attachmentCipher'
import { uploadViaHttpSlot } from '@/media/transport/httpUpload'
import { isPermanentUploadError } from '@/media/transport/uploadErrors'
import { withoutCameraNotes } from '@/media/transport/withoutCameraNotes'
import { type ReadSong, readSound, TrackTooLongError } from '@/music/player/decodedTracks'
import { getMusicContext } from '@/music/player/musicContext'
import { tagsFromFileName } from '@/music/tags/audioTags'
import type { EncryptedUpload } from '@/xmpp/ports'

const NO_SOUND_TEXT = 'Это не звуковой файл или формат не поддерживается (нужен mp3, m4a, wav, flac)'
/** Over a server connection that stands. One that is lost costs no try. */
const MOST_TRIES = 4
const FIRST_RETRY_MS = 1000

/** Only what can be played gets into the queue. */
export async function readSong(file: File, room: string): Promise<ReadSong> {
  if (file.size > MAX_ENCRYPTED_FILE_BYTES) throw new Error('Зашифрованный файл больше 100 МБ')
  getMusicContext() // where a browser has no sound the file isn't to blame
  try {
    return await readSound(new Uint8Array(await file.arrayBuffer()))
  } catch (error) {
    if (error instanceof TrackTooLongError) throw error
    noteTresicDiagnostic(room, 'TRESIC_FILE_DECODE_FAILED')
    throw new Error(NO_SOUND_TEXT, { cause: error })
  }
}

/** The address under which the file lies. A server connection that breaks meanwhile only delays it. */
async function store({ uploadBlob, uploadName, uploadMime }: EncryptedUpload, isWanted: () => boolean) {
  for (let tries = 1; ;) {
    await whenOnline(isWanted)
    try {
      return (await uploadViaHttpSlot(uploadBlob, uploadName, uploadMime)).getUrl
    } catch (error) {
      const isLineLost = useSession.getState().conn !== 'online'
      if (!isWanted() || isPermanentUploadError(error) || (!isLineLost && tries >= MOST_TRIES)) throw error
      if (!isLineLost) await wait(FIRST_RETRY_MS * 2 ** tries++) // the loss may be unknown yet
    }
  }
}

/** Puts the song on the space's file service, which learns neither its name nor what it is. */
export async function uploadSong(
  file: File,
  { durationMs, tags }: ReadSong,
  by: string,
  isWanted: () => boolean,
): Promise<MusicTrack> {
  const upload = await prepareEncryptedUpload(await withoutCameraNotes(file)) // a film plays as a song, too
  const address = await store(upload, isWanted)
  const named = tagsFromFileName(file.name)
  return {
    id: makeId('tr'),
    url: upload.finish(address),
    title: tags.title || named.title,
    artist: tags.artist || named.artist,
    durationMs: Math.max(1, Math.round(durationMs)), // 0 means that nobody knows, and would never end
    by,
    bytes: file.size,
  }
}
