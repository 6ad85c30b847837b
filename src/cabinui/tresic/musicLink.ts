import { isYandexMusicLink } from '@/media/share/shareIntake'
import { sanitizeTrackUrl } from '@/music/wire/trackAddress'

export const YANDEX_MUSIC_REFUSAL = 'Яндекс Музыка по ссылке здесь не запустится: нужен личный аккаунт с подпиской.'

const AUDIO_FILE_PATTERN = /\.(mp3|m4a|aac|ogg|oga|opus|wav|flac|webm)$/i

type MusicLink = { url: string; kind: 'audio' | 'wish' } | { error: string }

/** What to do with a typed link. `proposing`: somebody else hosts, and decides himself what he makes of it. */
export function parseMusicLink(text: string, proposing: boolean): MusicLink {
  const url = sanitizeTrackUrl(text)
  if (!/^https?:/i.test(url)) return { error: 'Вставьте ссылку на аудиофайл' }
  const { username, password, pathname } = new URL(url)
  if (username || password) return { error: 'Вставьте ссылку без логина и пароля' }
  if (isYandexMusicLink(url)) return { error: YANDEX_MUSIC_REFUSAL }
  if (proposing) return { url, kind: 'wish' }
  if (AUDIO_FILE_PATTERN.test(pathname)) return { url, kind: 'audio' }
  return { error: 'Для воспроизведения нужна прямая ссылка на аудиофайл' }
}
