import type { MediaKind } from '@/core/session/chatMessage'

/** Whether the path ends in one of the extensions, or has it right before its query. */
const extension = (...names: string[]) => new RegExp(`\\.(${names.join('|')})($|\\?)`)

const IMAGE = extension('png', 'jpe?g', 'gif', 'webp', 'bmp')
const AUDIO = extension('ogg', 'mp3', 'wav', 'm4a', 'aac')
const VIDEO = extension('mp4', 'webm', 'mov', 'mkv')
const FILE = extension('pdf', 'zip', 'apk', 'rar', '7z', 'docx?', 'xlsx?', 'pptx?', 'txt', 'csv')
const VOICE_ENDING = /\.(?:webm|mp4|m4a|aac)(?:$|\?)/g

/** The ending comes first: a pattern that began with the word would search a long text anew from each of its places. */
function isVoice(path: string): boolean {
  const ending = [...path.matchAll(VOICE_ENDING)].at(-1)
  return ending !== undefined && path.slice(0, ending.index).includes('voice-')
}

/** What a link leads to, judged by its address, type and file name. */
export function detectMediaKind(url: string, mime = '', fileName = ''): MediaKind {
  const type = mime.toLowerCase()
  const name = fileName.toLowerCase()
  const path = url
    .replace(/^aesgcm:/i, 'https:')
    .split('#', 1)[0]!
    .toLowerCase()

  if (/poop-note|videonote|video-note/.test(name) || /poop-note|videonote/.test(path)) return 'videonote'
  if (name.includes('sticker') || path.includes('sticker')) return 'sticker'
  if (type.startsWith('image/')) return 'image'
  if (type.startsWith('audio/')) return 'audio'
  if (type.startsWith('video/')) return name.includes('poop') ? 'videonote' : 'video'
  if (IMAGE.test(path)) return 'image'
  if (isVoice(path) || isVoice(name) || AUDIO.test(path)) return 'audio'
  if (VIDEO.test(path)) return 'video'
  if (/^aesgcm:\/\//i.test(url) || FILE.test(path)) return 'file'
  return 'text'
}
