import type { LocalErrorArea, LocalErrorCode } from '@/core/log/errorJournal'
import type { LogLevel } from '@/core/log/logger'

type JournalPair = readonly [area: LocalErrorArea, code: LocalErrorCode]

const MUSIC_WARNINGS = new Set([
  'track load failed',
  'voice join failed',
  'rejoin after reconnect failed',
  'add file failed',
  'cabin audio activation failed',
])
const ROOM_WARNINGS = new Set([
  'catalog read failed',
  'cabins refresh failed',
  'catalog server save failed',
  'cabin delete failed',
])
/** Error lines that repeat another line, or that the user was told about already. */
const UNCOUNTED_APP_ERRORS = new Set([
  'window.onerror',
  'window.error',
  'unhandledrejection',
  'android download failed',
  'android install failed',
])

const ERRORS_BY_CATEGORY = new Map<string, JournalPair>([
  ['app', ['app', 'unexpected']],
  ['ui', ['app', 'unexpected']],
  ['push', ['chats', 'connection']],
  ['xmpp', ['chats', 'connection']],
  ['sasl', ['chats', 'connection']],
  ['roster', ['chats', 'sync']],
  ['msg', ['chats', 'send']],
  ['upload', ['chats', 'attachment']],
  ['transfer', ['chats', 'attachment']],
  ['omemo', ['chats', 'encryption']],
  ['mam', ['chats', 'sync']],
  ['history', ['chats', 'storage']],
  ['call', ['chats', 'media']],
  ['jingle', ['chats', 'media']],
  ['jmi', ['chats', 'media']],
  ['webrtc', ['chats', 'media']],
  ['ice', ['chats', 'media']],
  ['media', ['chats', 'media']],
  ['settings', ['passport', 'storage']],
  ['music', ['shuttle', 'media']],
  ['room', ['shuttle', 'media']],
])

/** Which entry of the local error journal a log line counts for. Matches exact texts: change them in both places. */
export function journalPairOf(level: LogLevel, category: string, message: string): JournalPair | undefined {
  if (category === 'app' && message === 'update download failed') return ['passport', 'update']
  if (level === 'warn') {
    if (category === 'music' && MUSIC_WARNINGS.has(message)) return ['shuttle', 'media']
    if (category === 'room' && ROOM_WARNINGS.has(message)) return ['shuttle', 'sync']
  }
  if (level !== 'error') return undefined
  if (category === 'xmpp' && message === 'OFFLINE_EVENT') return undefined
  if (category === 'app' && UNCOUNTED_APP_ERRORS.has(message)) return undefined
  if (category === 'call' && message.startsWith('[room]')) return ['shuttle', 'media']
  return ERRORS_BY_CATEGORY.get(category)
}
